import type { NodeProcessor, NodeToFill } from "./node-processor.ts";
import { breakLines } from "./record-text.ts";

/**
 * Whose texts are filled, in this order, and by which kind of processor. What an element is filled with as a whole takes
 * the place of its text.
 */
const TEXTS = Object.entries({
  "div:not([klor-data])": "ILDIV",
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
  span: "ILSP",
  em: "ILEM",
  strike: "ILSTRIKE",
  sub: "ILSUB",
  sup: "ILSUP",
  ol: "ILOL",
  li: "ILLI",
  ul: "ILUL",
  b: "ILB",
  "td:not([klor-data])": "ILTD",
  th: "ILTH",
});

/**
 * Puts values in the place of all expressions: first where an element is made for them, then in texts. Only what the
 * template says is worked out. What records bring along is for people to read, whatever it looks like.
 */
export function fillPage(root: Element, processor: NodeProcessor, document: Omit<NodeToFill, "node">): void {
  const texts = TEXTS.flatMap(([selector, name]) =>
    [...root.querySelectorAll(selector)].map((node) => ({ node, name })),
  );
  const { engine, jsee } = document;
  const isLeft = (node: Element) => root.contains(node); // and not replaced with what was around it
  for (const node of root.querySelectorAll("[klor-data]")) if (isLeft(node)) processor.process({ ...document, node });
  for (const { node, name } of texts) if (isLeft(node)) processor.process({ engine, jsee, node, name });
  breakLines(root);
}
