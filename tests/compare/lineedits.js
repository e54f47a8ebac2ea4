// What can be added to a page, or taken out of it; with a number, that is done. Words that stand more than once can't be
// named, and rows are alike, below one another, and have one line each.
(chosen => {
  const found = [];
  const clean = text => text.replace(/\s+/g, ' ').trim(), all = clean(document.body.innerText);
  const isOnce = text => text.length > 1 && all.split(text).length === 2;
  const add = (kind, at, cells, run) => found.push({kind, at, cells, run});

  const textsOf = element => {
    const walk = document.createTreeWalker(element, NodeFilter.SHOW_TEXT), texts = [];
    for (let node = walk.nextNode(); node; node = walk.nextNode()) {
      if (!clean(node.data) || !node.parentElement.offsetParent) continue;
      const range = document.createRange();
      range.selectNodeContents(node);
      const lines = [...range.getClientRects()].filter(line => line.width > 1);
      const size = parseFloat(getComputedStyle(node.parentElement).fontSize);
      if (lines.length) texts.push({text: clean(node.data), box: lines[0], lines: lines.length, size});
    }
    return texts;
  };
  // The texts of a row, or null where it has more than one line.
  const cellsOf = row => {
    const texts = textsOf(row).sort((a, b) => a.box.left - b.box.left);
    const height = Math.max(...texts.map(t => t.box.bottom)) - Math.min(...texts.map(t => t.box.top));
    if (!texts.length || texts.some(t => t.lines > 1) || height > 1.9 * Math.max(...texts.map(t => t.box.height))) return null;
    const cells = [];
    for (const {text, box, size} of texts) {
      const last = cells.at(-1), white = last ? box.left - last.right : 0;
      if (last && white < 0.6 * size) {
        last.text += (white > 0.12 * size ? ' ' : '') + text;
        last.right = box.right;
      } else cells.push({text, right: box.right});
    }
    return cells.map(cell => cell.text);
  };

  const isAlike = (a, b) => a && a.tagName === b.tagName && a.className.split(' ')[0] === b.className.split(' ')[0];
  for (const row of document.body.querySelectorAll('tr, li, div, p, dt, span')) {
    if (row.querySelector('th') || getComputedStyle(row).position === 'absolute') continue;
    const box = row.getBoundingClientRect(), above = row.previousElementSibling, below = row.nextElementSibling;
    if (!box.height || !((isAlike(above, row) && above.getBoundingClientRect().bottom <= box.top + 2) ||
                         (isAlike(below, row) && below.getBoundingClientRect().top >= box.bottom - 2))) continue;
    const cells = cellsOf(row);
    if (!cells || cells.join('').length < 4) continue;
    const kind = cells.length > 1 ? 'row' : row.tagName === 'LI' ? 'item' : 'line', last = cells.at(-1);
    if (isOnce(last)) add(kind, last, cells, () => row.after(row.cloneNode(true)));
    const name = cells.findIndex(cell => /\p{L}{3}/u.test(cell));
    if (kind === 'row' && isOnce(last) && name >= 0 && textsOf(row).some(each => each.text === cells[name]))
      add('row-long', last, cells.with(name, cells[name] + ' ' + cells[name]), () => {
        const copy = row.cloneNode(true), walk = document.createTreeWalker(copy, NodeFilter.SHOW_TEXT);
        row.after(copy);
        while (walk.nextNode() && clean(walk.currentNode.data) !== cells[name]);
        walk.currentNode.data += ' ' + cells[name];
      });
    if (kind !== 'line' && isOnce(cells[0]) && isOnce(last)) add(kind + '-out', cells[0], cells, () => row.remove());
  }
  for (const end of document.body.querySelectorAll('br')) {
    const node = end.previousSibling, text = node && node.nodeType === Node.TEXT_NODE ? clean(node.data) : '';
    if (isOnce(text) && text.length < 60)
      add('line', text, [text], () => end.after(document.createTextNode(node.data), document.createElement('br')));
  }
  for (const para of document.body.querySelectorAll('p, div, li, td, span')) {
    const node = para.lastChild, text = node && node.nodeType === Node.TEXT_NODE ? clean(node.data) : '';
    const words = text.split(' '), more = words.slice(0, 12).join(' '), end = words.slice(-4).join(' ');
    if (text.length >= 40 && /[.!?]$/.test(text) && isOnce(end))
      add('sentence', end, [more], () => { node.data = node.data.trimEnd() + ' ' + more; });
  }
  if (chosen >= 0) found[chosen].run();
  return found.map(({kind, at, cells}) => ({kind, at, cells}));
})
