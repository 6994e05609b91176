import type { NodeProcessor, NodeToFill } from "./node-processor.ts";
import { breakLines } from "./record-text.ts";

/**
 * The elements whose texts are filled, in this order, each with its processor. Elements with `klor-data` aren't among them,
 * since that attribute replaces all of their content.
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
 * Replaces all expressions with their values: first in elements with `klor-data`, then in texts. Only the template's own
 * expressions are evaluated. An expression in a record's text is shown as it is written.
 */
export function fillPage(root: Element, processor: NodeProcessor, document: Omit<NodeToFill, "node">): void {
  const texts = TEXTS.flatMap(([selector, name]) =>
    [...root.querySelectorAll(selector)].map((node) => ({ node, name })),
  );
  const { engine, jsee } = document;
  const isLeft = (node: Element) => root.contains(node); // an element may have been replaced together with its parent
  for (const node of root.querySelectorAll("[klor-data]")) if (isLeft(node)) processor.process({ ...document, node });
  for (const { node, name } of texts) if (isLeft(node)) processor.process({ engine, jsee, node, name });
  breakLines(root);
}
