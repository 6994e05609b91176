import type { NodeProcessor, NodeToFill } from "./node-processor.ts";

/** Whose texts are filled, in this order, and by which kind of processor. */
const TEXTS = Object.entries({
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
  span: "ILSP",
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
});

/** Puts values in the place of all expressions: first where an element is made for them, then in texts. */
export function fillPage(root: Element, processor: NodeProcessor, document: Omit<NodeToFill, "node">): void {
  for (const node of root.querySelectorAll("[klor-data]")) processor.process({ ...document, node });
  const { engine, jsee } = document;
  for (const [tag, name] of TEXTS) {
    for (const node of root.querySelectorAll(tag)) processor.process({ engine, jsee, node, name });
  }
}
