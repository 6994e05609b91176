/** What stands in a column. */
export interface ColumnTexts {
  heading: string;
  values: string[];
}

interface Room {
  /** What the longest text takes in one line. */
  line: number;
  /** What all take in the two lines that a row has room for. */
  twoLines: number;
}

/** Dates, amounts and single words stay in one piece. */
const SHORT = 120;
/** A tablet has four columns and scrolls to no others: a longer text loses its end there. */
const LONG = "18vw";
/** Has room for a name's eighty letters, in two lines. Only descriptions are longer. */
const LONGEST = 400;
/** The widest text is one of those with the most letters. To measure hundreds would keep the technician waiting. */
const CANDIDATES = 8;
/** Headings take their second line before any value does. */
const HEADINGS_FIRST = 10_000;

/** Gives each column of a grid the room that its texts need, as `--column-0`, and the least that it can do with, as `--least-0`. */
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

/** The texts in one line each, and broken wherever they can be. */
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
