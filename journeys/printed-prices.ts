import { readFileSync } from "node:fs";
import { EventDispatcher } from "#lib/api";
import {
  AbstractNodeProcessor,
  type DeliveryEngineImpl,
  JSExpressionEngine,
  type NodeToFill,
} from "#modules/com.tarvonel.client.dpxopdocdelivery/src/engine";
import { fillContexts } from "#modules/com.tarvonel.client.dpxopdocdelivery/src/engine/document-contexts";
import { type RequestData, responderOf } from "#modules/com.tarvonel.client.mvc/src/api";
import { readDocumentData } from "#modules/com.tarvonel.client.offline.sal.model/src/dpxopdocdeliveryutils/document-data";
import { readDocumentMetadata } from "#modules/com.tarvonel.client.offline.sal.model/src/dpxopdocdeliveryutils/document-template";
import { shareDescribe } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/meta-data/describes";

const REPORT = readFileSync("platform/org/demonstration/files/work-order-report.html", "utf8");
/** Everything about money, from the first table of lines to the checklists. */
const BILL = REPORT.slice(REPORT.indexOf("<table"), REPORT.indexOf("{{$F.CHECKLIST()}}"));
const TABLES = /<table class="lines" klor-data="{{\$D\.(\w+)}}">.*?klor-data="([^"]*)">Price/gs;
const PARAGRAPHS = /<p(?: class="[^"]*")?>([^<]*)<\/p>/g;

/** What the service report of an order says about money, without a page to print it on. */
export interface PrintedPrices {
  /** The prices of all lines that it shows. */
  lines: string[];
  /** What it says below them: about travel, and about the total. */
  texts: string[];
}

export async function printPrices(order: string): Promise<PrintedPrices> {
  const engine = new DescribingEngine();
  const jsee = new JSExpressionEngine(engine as unknown as DeliveryEngineImpl);
  jsee.initialize({ contextRoots: ["$D", "$M"] });
  const [metadata, data] = await Promise.all([readDocumentMetadata("WO_REPORT"), readDocumentData("WO_REPORT", order)]);
  await fillContexts(engine as unknown as DeliveryEngineImpl, jsee, metadata, data);
  const fill = (text: string) => new AbstractNodeProcessor().parseandreplaceExpressions(text, { jsee } as NodeToFill);

  const texts = Array.from(BILL.matchAll(PARAGRAPHS), ([, text = ""]) => fill(text)).filter(Boolean);
  const lines = [...BILL.matchAll(TABLES)].flatMap(([, alias = "", price = ""]) => {
    const records = jsee.evalExpression(`$D.${alias}`) as object[];
    const prices = records.map((record) => {
      jsee.addContext({ [alias]: record }, "$D");
      return fill(price);
    });
    jsee.addContext({ [alias]: records }, "$D");
    return prices;
  });
  return { lines, texts };
}

/** Stands in for the engine of a document that nobody opens. */
class DescribingEngine extends EventDispatcher {
  constructor() {
    super();
    this.bind("DPXOPDOCDELIVERY.DESCRIBE_OBJECT", ({ data }) => {
      const { request, responder } = data as RequestData<"DPXOPDOCDELIVERY.DESCRIBE_OBJECT">;
      void shareDescribe(request.objectName).then((describe) => responderOf(responder).result(describe));
    });
  }

  getDisplayFormats(): object {
    return { date: "DD.MM.YYYY", time: "HH:mm" };
  }
}
