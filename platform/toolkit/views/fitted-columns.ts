/** The texts of a column. */
export interface ColumnTexts {
  heading: string;
  values: string[];
}

interface Room {
  /** The width of the longest text on one line. */
  line: number;
  /** The width at which all texts fit on the two lines of a row. */
  twoLines: number;
}

/** Pixels. Narrower texts, such as dates, amounts and single words, stay on one line. */
const SHORT = 120;
/**
 * The greatest width that a column insists on, so that the usual four fit on a tablet without scrolling. Longer texts are cut
 * off.
 */
const LONG = "18vw";
/** Pixels. A name of eighty letters fits into this width on two lines. Only descriptions are longer. */
const LONGEST = 400;
/** The number of texts to measure, longest first: measuring hundreds would keep the technician waiting. */
const CANDIDATES = 8;
/** Makes headings wrap before any value does. */
const HEADINGS_FIRST = 10_000;

/** Sets the width that the texts of each column need, as `--column-0`, and the least that they need, as `--least-0`. */
export function fitColumns(grid: HTMLElement, columns: ColumnTexts[]): void {
  const ruler = Object.assign(document.createElement("div"), { className: "x-ruler" });
  const rulers = columns.map(({ heading, values }) => [rulerOf([heading], "x-cell-heading"), rulerOf(values)] as const);
  ruler.append(...rulers.flat(2));
  grid.append(ruler);
  const rooms = rulers.map((each) => each.map(roomIn) as [heading: Room, values: Room]);
  ruler.remove();
  for (const [index, [heading, values]] of rooms.entries()) {
    const least = values.line <= SHORT ? values.line : Math.max(values.twoLines, SHORT);
    const wanted = Math.min(values.line, LONGEST);
    const shrink = heading.line > wanted ? HEADINGS_FIRST : 1;
    grid.style.setProperty(`--column-${index}`, `1 ${shrink} ${Math.max(heading.line, wanted)}px`);
    grid.style.setProperty(`--least-${index}`, `max(${heading.twoLines}px, min(${least}px, ${LONG}))`);
  }
}

/**
 * Makes two elements to measure the longest texts: one with each text on a line, and one with a line break wherever possible.
 */
function rulerOf(texts: string[], cls = ""): HTMLElement[] {
  const longest = [...new Set(texts)].sort((one, other) => other.length - one.length).slice(0, CANDIDATES);
  const textContent = longest.join("\n");
  return ["max-content", "min-content"].map((width) => {
    const element = Object.assign(document.createElement("div"), { className: `x-cell ${cls}`, textContent });
    element.style.width = width;
    return element;
  });
}

function roomIn([lines, words]: HTMLElement[]): Room {
  const [line, word] = [lines!, words!].map((element) => Math.ceil(element.getBoundingClientRect().width));
  // a line is broken at most half a word away from its middle
  return { line: line!, twoLines: Math.ceil((line! + word!) / 2) };
}
