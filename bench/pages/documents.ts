/** A long order in a document: once filled in from its template, once written by hand. */
import "#lib/framework";
import { JSExpressionEngine, NodeProcessor } from "#modules/com.tarvonel.client.dpxopdocdelivery/src/engine";
import { createPage } from "#modules/com.tarvonel.client.dpxopdocdelivery/src/engine/document-page";
import { fillPage } from "#modules/com.tarvonel.client.dpxopdocdelivery/src/engine/fill-page";
import manifest from "../../web/modules/com.tarvonel.client.dpxopdocdelivery/manifest/module.json" with {
  type: "json",
};

const LINES = Array.from({ length: 500 }, (_, index) => ({
  aliasName: "LINES",
  Id: `a0L${index}`,
  Name: `Line ${index}`,
  Product: { Id: `01t${index}`, Name: `Seal Kit ${index}` },
  Kind: { value: "Parts", label: "Spare parts" },
  Quantity: index % 7,
  Price: index * 12.5,
  Code: `sk-${index}`,
  Unit: "pcs",
  Done: index % 2 === 0,
}));

/**
 * The expressions quote their texts with single quotes because they end up inside a double-quoted
 * attribute. Their order must match the cells in `writeByHand`, or the two runs no longer draw the
 * same table.
 */
const HEAD = [
  "{{Name}}",
  "{{Product.Name}}",
  "{{Kind.label}}",
  "{{$F.SNUMBER($D.LINES,'Price',2)}}",
  "{{$F.FORMAT('{0} {1}',$D.LINES.Quantity,$D.LINES.Unit)}}",
  "{{$F.TOUPPER($D.LINES.Code)}}",
  "{{$F.IF($D.LINES.Done,'yes','no')}}",
  "{{$F.ROUND($D.LINES.Price,0)}}",
].map((column) => `<th klor-data="${column}">Column</th>`);
/**
 * The table stays open here: `fillTemplate` closes it at once, while `writeByHand` first adds its
 * own body.
 */
const TABLE = `<table klor-data="{{$D.LINES}}"><thead><tr>${HEAD.join("")}</tr></thead>`;

/**
 * Set up once when the page loads, so that reading the manifest doesn't count towards a run.
 */
const processor = new NodeProcessor();
const configured = manifest.defines.flatMap(({ config }) => config.configure ?? []);
processor.initialize("", configured.filter(({ name }) => name === "NODE_PROCESSOR") as never[]);

/** The milliseconds that a run took, and its markup. */
export type Run = [time: number, markup: string];

export function fillTemplate(): Run {
  return measure(() => {
    const jsee = new JSExpressionEngine(undefined as never);
    jsee.initialize({ contextRoots: ["$D", "$M"] });
    jsee.addContext({ LINES }, "$D");
    const page = createPage(`${TABLE}</table>`);
    // Attached before it is filled, since `fillPage` is given the document's body to work on. This
    // also removes the page of the run before.
    document.body.replaceChildren(page);
    fillPage(document.body, processor, { engine: undefined as never, jsee });
    return page;
  });
}

export function writeByHand(): Run {
  return measure(() => {
    const rows = LINES.map(
      (line) =>
        `<tr><td align="center">${line.Name}</td><td align="center">${line.Product.Name}</td><td align="center">${line.Kind.label}</td><td align="center">${line.Price.toFixed(2)}</td><td align="center">${line.Quantity} ${line.Unit}</td><td align="center">${line.Code.toUpperCase()}</td><td align="center">${line.Done ? "yes" : "no"}</td><td align="center">${Math.round(line.Price)}</td></tr>`,
    );
    // Attached while still empty, as in `fillTemplate`, so that both runs change a page that is
    // already in the document.
    const page = Object.assign(document.createElement("div"), { hidden: true });
    document.body.replaceChildren(page);
    page.innerHTML = `${TABLE}<tbody>${rows.join("")}</tbody></table>`;
    return page;
  });
}

function measure(work: () => Element): Run {
  const start = performance.now();
  const page = work();
  // The time is taken before the markup is read, because array elements are evaluated from left to
  // right. Swapping them would add the serialising to the measurement.
  return [performance.now() - start, page.innerHTML];
}
