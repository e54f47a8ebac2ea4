// Names that the engine asks for by itself, interned once: DKN.Type is the name /Type.
#pragma once

#include "dkd/object/dkobj.h"

// clang-format off
#define DK_FREQUENT_NAMES(ENTRY) \
  ENTRY(A) ENTRY(AA) ENTRY(AP) ENTRY(AS) ENTRY(Action) ENTRY(AcroForm) ENTRY(AIS) ENTRY(Alternate) ENTRY(Annot) ENTRY(Annots) ENTRY(Artifact) ENTRY(ArtBox) ENTRY(Ascent) \
  ENTRY(ASCII85Decode) ENTRY(ASCIIHexDecode) ENTRY(Author) ENTRY(B) ENTRY(Background) ENTRY(Base) ENTRY(BaseEncoding) ENTRY(BaseFont) ENTRY(BaseState) \
  ENTRY(BBox) ENTRY(BC) ENTRY(BG) ENTRY(BitsPerComponent) ENTRY(BitsPerCoordinate) ENTRY(BitsPerFlag) ENTRY(BitsPerSample) ENTRY(BlackIs1) \
  ENTRY(BlackPoint) ENTRY(BleedBox) ENTRY(BM) ENTRY(Border) ENTRY(Bounds) ENTRY(BPC) ENTRY(BS) ENTRY(Btn) ENTRY(ByteRange) ENTRY(C) ENTRY(C0) ENTRY(C1) ENTRY(CA) ENTRY(ca) \
  ENTRY(CalGray) ENTRY(CalRGB) ENTRY(CapHeight) ENTRY(Caret) ENTRY(Catalog) ENTRY(CCF) ENTRY(CCITTFaxDecode) ENTRY(CF) ENTRY(CFM) ENTRY(Ch) \
  ENTRY(CharProcs) ENTRY(CharSet) ENTRY(CIDFontType0) ENTRY(CIDFontType0C) ENTRY(CIDFontType2) ENTRY(CIDSet) ENTRY(CIDSystemInfo) ENTRY(CIDToGIDMap) ENTRY(Circle) \
  ENTRY(CMapName) ENTRY(CMYK) ENTRY(CO) ENTRY(Collection) ENTRY(Color) ENTRY(ColorBurn) ENTRY(ColorDodge) ENTRY(Colorants) ENTRY(Colors) ENTRY(ColorSpace) ENTRY(ColorTransform) \
  ENTRY(Columns) ENTRY(Compatible) ENTRY(Contents) ENTRY(Coords) ENTRY(Count) ENTRY(CreationDate) ENTRY(Creator) ENTRY(CropBox) ENTRY(Crypt) ENTRY(CryptFilter) ENTRY(CS) ENTRY(CV) \
  ENTRY(D) ENTRY(DA) ENTRY(DamagedRowsBeforeError) ENTRY(Darken) ENTRY(DCT) ENTRY(DCTDecode) ENTRY(Decode) ENTRY(DecodeParms) ENTRY(Default) ENTRY(DefaultCMYK) \
  ENTRY(DefaultGray) ENTRY(DefaultRGB) ENTRY(Dest) ENTRY(Dests) ENTRY(DescendantFonts) ENTRY(Descent) ENTRY(DeviceCMYK) ENTRY(DeviceGray) ENTRY(DeviceN) \
  ENTRY(DeviceRGB) ENTRY(Difference) ENTRY(Differences) ENTRY(Domain) ENTRY(DP) ENTRY(DR) ENTRY(DV) ENTRY(DW) ENTRY(DW2) ENTRY(E) ENTRY(EarlyChange) ENTRY(EF) \
  ENTRY(EFF) ENTRY(Encode) ENTRY(EncodedByteAlign) ENTRY(Encoding) ENTRY(Encrypt) ENTRY(EncryptMetadata) ENTRY(EndOfBlock) ENTRY(EndOfLine) ENTRY(Exclusion) \
  ENTRY(Extend) ENTRY(Extends) ENTRY(ExtGState) ENTRY(F) ENTRY(FDF) ENTRY(Ff) ENTRY(Fields) ENTRY(Filter) ENTRY(First) ENTRY(FirstChar) ENTRY(FirstPage) ENTRY(Fit) \
  ENTRY(Fl) ENTRY(Flags) ENTRY(FlateDecode) ENTRY(Font) ENTRY(FontBBox) ENTRY(FontDescriptor) ENTRY(FontFamily) ENTRY(FontFile) ENTRY(FontFile2) ENTRY(FontFile3) \
  ENTRY(FontMatrix) ENTRY(FontName) ENTRY(FontStretch) ENTRY(FontWeight) ENTRY(Form) ENTRY(FormType) ENTRY(FreeText) ENTRY(FT) ENTRY(Function) ENTRY(Functions) \
  ENTRY(FunctionType) ENTRY(G) ENTRY(Gamma) ENTRY(Group) ENTRY(GTS_PDFA1) ENTRY(H) ENTRY(HardLight) ENTRY(Height) ENTRY(Hue) ENTRY(I) ENTRY(ICCBased) ENTRY(ID) ENTRY(Identity) \
  ENTRY(IM) ENTRY(Image) ENTRY(ImageMask) ENTRY(Index) ENTRY(Indexed) ENTRY(Info) ENTRY(Ink) ENTRY(Intent) ENTRY(Interpolate) ENTRY(IRT) ENTRY(ItalicAngle) ENTRY(JavaScript) \
  ENTRY(JBIG2Decode) ENTRY(JBIG2Globals) ENTRY(JPXDecode) ENTRY(K) ENTRY(Kids) ENTRY(L) ENTRY(Lab) ENTRY(Lang) ENTRY(LastChar) ENTRY(LastModified) ENTRY(Launch) ENTRY(LC) ENTRY(Length) ENTRY(Length1) \
  ENTRY(Length2) ENTRY(Length3) ENTRY(Lighten) ENTRY(Limits) ENTRY(Linearized) ENTRY(Line) ENTRY(Link) ENTRY(LJ) ENTRY(Luminosity) ENTRY(LW) ENTRY(LZW) ENTRY(LZWDecode) ENTRY(M) \
  ENTRY(MacExpertEncoding) ENTRY(MacRomanEncoding) ENTRY(MarkInfo) ENTRY(Marked) ENTRY(Mask) ENTRY(Matrix) ENTRY(Matte) ENTRY(MaxLen) ENTRY(MCID) ENTRY(MCR) ENTRY(MediaBox) ENTRY(Metadata) \
  ENTRY(MissingWidth) ENTRY(MK) ENTRY(ML) ENTRY(ModDate) ENTRY(Movie) ENTRY(MP) ENTRY(Multiply) ENTRY(N) ENTRY(Name) ENTRY(Names) ENTRY(Next) ENTRY(NM) ENTRY(None) ENTRY(Normal) ENTRY(Nums) ENTRY(O) ENTRY(OBJR) ENTRY(ObjStm) \
  ENTRY(OC) ENTRY(OCG) ENTRY(OCGs) ENTRY(OCMD) ENTRY(OCProperties) ENTRY(OE) ENTRY(OFF) ENTRY(ON) ENTRY(OP) ENTRY(op) ENTRY(OPM) ENTRY(OpenAction) ENTRY(OpenType) ENTRY(Opt) ENTRY(Order) ENTRY(Ordering) \
  ENTRY(Outlines) ENTRY(OutputIntents) ENTRY(Overlay) ENTRY(P) ENTRY(Page) ENTRY(PageLabels) ENTRY(PageLayout) ENTRY(PageMode) ENTRY(Pages) ENTRY(PaintType) ENTRY(Params) ENTRY(Parent) \
  ENTRY(ParentTree) ENTRY(Pattern) ENTRY(PatternType) ENTRY(Perms) ENTRY(Pg) ENTRY(PieceInfo) ENTRY(Polygon) ENTRY(PolyLine) ENTRY(Popup) ENTRY(Predictor) ENTRY(Prev) ENTRY(Print) ENTRY(PrintState) ENTRY(Private) \
  ENTRY(ProcSet) ENTRY(Producer) ENTRY(Properties) ENTRY(PS) ENTRY(PV) ENTRY(Q) ENTRY(QuadPoints) ENTRY(R) ENTRY(Range) ENTRY(RC) ENTRY(Recipients) ENTRY(Rect) ENTRY(Redact) ENTRY(Reference) ENTRY(Registry) ENTRY(Resources) \
  ENTRY(RGB) ENTRY(RI) ENTRY(RL) ENTRY(RoleMap) ENTRY(Root) ENTRY(Rotate) ENTRY(Rows) ENTRY(RunLengthDecode) ENTRY(RV) ENTRY(S) ENTRY(SA) ENTRY(Saturation) ENTRY(Screen) ENTRY(Separation) ENTRY(Shading) \
  ENTRY(ShadingType) ENTRY(Sig) ENTRY(Size) ENTRY(SMask) ENTRY(SMaskInData) ENTRY(SoftLight) ENTRY(Sound) ENTRY(Square) ENTRY(Squiggly) ENTRY(Stamp) ENTRY(Standard) ENTRY(StandardEncoding) ENTRY(State) ENTRY(Stm) ENTRY(StmF) \
  ENTRY(StmOwn) ENTRY(StrF) ENTRY(StrikeOut) ENTRY(StructParent) ENTRY(StructParents) ENTRY(StructTreeRoot) ENTRY(Subject) ENTRY(Subtype) ENTRY(Supplement) ENTRY(T) ENTRY(Tabs) ENTRY(Text) ENTRY(TilingType) ENTRY(Title) ENTRY(TK) \
  ENTRY(ToUnicode) ENTRY(TR) ENTRY(TR2) ENTRY(Transparency) ENTRY(Trapped) ENTRY(TrimBox) ENTRY(TrueType) ENTRY(TrueTypeFont) ENTRY(Tx) ENTRY(Type) ENTRY(Type0) ENTRY(Type1) \
  ENTRY(Type1C) ENTRY(Type3) ENTRY(U) ENTRY(UE) ENTRY(Underline) ENTRY(URI) ENTRY(Usage) ENTRY(UserUnit) ENTRY(V) ENTRY(VE) ENTRY(Version) ENTRY(Vertices) ENTRY(View) ENTRY(ViewerPreferences) ENTRY(ViewState) ENTRY(W) ENTRY(W2) \
  ENTRY(WhitePoint) ENTRY(Widget) ENTRY(Width) ENTRY(Widths) ENTRY(WinAnsiEncoding) ENTRY(WMode) ENTRY(X) ENTRY(XFA) ENTRY(XHeight) ENTRY(XObject) ENTRY(XRef) \
  ENTRY(XRefStm) ENTRY(XStep) ENTRY(XYZ) ENTRY(YStep) ENTRY(Zoom)
// clang-format on

struct DKFrequentNames {
#define DK_DECLARE_NAME(text) DKName text = dkNameCreate(#text);
  DK_FREQUENT_NAMES(DK_DECLARE_NAME)
#undef DK_DECLARE_NAME
};
extern const DKFrequentNames DKN;
