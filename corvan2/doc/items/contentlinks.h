// Links and bookmarks, and the places of the document to which they lead.
#pragma once

#include <map>
#include <vector>

struct DKDest;
struct DKDict;
struct DKDoc;
struct VNKContent;

/// `pages`: for each page of the document whether it is read.
class VNKLinks {
 public:
  VNKLinks(DKDoc* doc, const std::vector<bool>& pages) : doc_(doc), pages_(pages) {}

  /// Its number in the content; -1 for one that leads nowhere, or that a browser would run.
  int Add(const DKDict* annot, VNKContent& content);
  void ReadOutline(VNKContent& content);
  /// Gives the places to their items: each to the highest text that isn't above it, else to the last one before. All
  /// has been read then.
  void PlaceTargets(VNKContent& content) const;

 private:
  struct Place {
    int page;
    double top;  ///< of the shown page
    bool operator<(const Place& other) const { return page != other.page ? page < other.page : top > other.top; }
  };

  int findPlace(const DKDest& dest);

  DKDoc* doc_;
  const std::vector<bool>& pages_;
  std::map<Place, int> places_;
};
