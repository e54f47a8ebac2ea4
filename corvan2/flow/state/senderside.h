// What letters have at their side: address, telephone, account. It stays there when they get longer.
#pragma once

struct VNKFlowSheet;
struct VNKPage;

/// Before the columns of a sheet are read, for none of them has these texts: a room of their own at the right of the
/// letter. Not when the edited text, which begins at `edited`, is one of them.
void vnkFlowAddSenderSide(const VNKPage& page, double edited, VNKFlowSheet& sheet);
/// Whether what begins there stands in that room.
bool vnkFlowStandsAside(const VNKFlowSheet& sheet, double left);
