import { AbstractNodeProcessor, type NodeProcessor, type NodeToFill } from "./node-processor.ts";
import { breakLines } from "./record-text.ts";

/** The processors for texts, by the elements that contain them. Texts elsewhere are filled as in a span. */
const PROCESSORS = new Map(
  Object.entries({
    div: "ILDIV",
    strong: "ILSTRONG",
    u: "ILU",
    i: "ILI",
    p: "ILP",
    pre: "ILPRE",
    h1: "ILH",
    h2: "ILH",
    h3: "ILH",
    h4: "ILH",
    h5: "ILH",
    h6: "ILH",
    style: "ILS",
    em: "ILEM",
    strike: "ILSTRIKE",
    sub: "ILSUB",
    sup: "ILSUP",
    ol: "ILOL",
    li: "ILLI",
    ul: "ILUL",
    b: "ILB",
    td: "ILTD",
    th: "ILTH",
  }),
);

/**
 * Elements whose texts stay as they are. `klor-data` replaces all of a `div` or `td`. The others are written into the finished
 * document without escaping, so a record's text could become markup there.
 */
const UNFILLED = ":is(div, td)[klor-data], xmp, plaintext, noembed, noframes";

/** Attributes with texts that people read, or have read out. */
const READ = ["value", "placeholder", "title", "alt", "aria-label"];

/**
 * Replaces all expressions with their values: first in attributes, then in elements with `klor-data`, then in texts. Only the
 * template's own expressions are evaluated. An expression in a record's text is shown as it is written.
 */
export function fillPage(root: Element, processor: NodeProcessor, document: Omit<NodeToFill, "node">): void {
  const texts = [...root.querySelectorAll(`:not(${UNFILLED})`)];
  const { engine, jsee } = document;
  const isRead = READ.map((name) => `[${name}*="{{"]`).join();
  for (const node of root.querySelectorAll(isRead)) fillAttributes({ ...document, node });
  const isLeft = (node: Element) => root.contains(node); // an element may have been replaced together with its parent
  for (const node of root.querySelectorAll("[klor-data]")) if (isLeft(node)) processor.process({ ...document, node });
  for (const node of texts) {
    const name = PROCESSORS.get(node.localName) ?? "ILSP";
    if (isLeft(node)) processor.process({ engine, jsee, node, name });
  }
  breakLines(root);
}

function fillAttributes(item: NodeToFill): void {
  const processor = new AbstractNodeProcessor();
  for (const name of READ) {
    const text = item.node.getAttribute(name);
    if (text) item.node.setAttribute(name, processor.parseandreplaceExpressions(text, item));
  }
}
