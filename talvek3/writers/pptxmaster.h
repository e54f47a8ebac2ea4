// What every PowerPoint file has: a master, a layout and their theme, all of them empty.
#pragma once

class OfficeFile;

constexpr char kPptxTypes[] = "application/vnd.openxmlformats-officedocument.presentationml.";
constexpr char kPptxSpaces[] =
    " xmlns:a=\"http://schemas.openxmlformats.org/drawingml/2006/main\""
    " xmlns:r=\"http://schemas.openxmlformats.org/officeDocument/2006/relationships\""
    " xmlns:p=\"http://schemas.openxmlformats.org/presentationml/2006/main\">";
/// The beginning of all that shapes lie on.
constexpr char kPptxTree[] =
    "<p:cSld><p:spTree><p:nvGrpSpPr><p:cNvPr id=\"1\" name=\"\"/><p:cNvGrpSpPr/><p:nvPr/></p:nvGrpSpPr><p:grpSpPr/>";

void pptxAddMaster(OfficeFile& file);
void pptxAddNotesMaster(OfficeFile& file);
