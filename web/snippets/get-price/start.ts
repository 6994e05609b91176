import type { SaveRequest } from "#modules/com.tarvonel.client.offline.sal.model/src/targetrecord";
import { Definition } from "./definition.ts";
import type { Entitlement } from "./price-line.ts";
import { continueApplyPriceBook, headerOf } from "./work-order.ts";

declare const context: SaveRequest;
declare const $RETURN: (context: SaveRequest) => void;

const NOT_PRICED = "The prices could not be determined and stay as they were.";

/** Prices the work order of the open page, or leaves it as it is and says why. */
export function start(entitle: (definition: Definition) => Entitlement): void {
  $EXPR.getPricingDefinition(context, (entries) => {
    if (!entries) {
      $EXPR.Logger.error("Could not get the price book definition!");
      tell(NOT_PRICED, () => $RETURN(context));
      return;
    }
    const untouched: SaveRequest = JSON.parse(JSON.stringify(context));
    let problem: string | undefined;
    try {
      problem = applyPriceBook(new Definition(entries), entitle);
    } catch (error) {
      $EXPR.Logger.error(`There was an error while performing get price => ${error}`);
      problem = `${NOT_PRICED} ${escaped(error)}.`;
    }
    if (problem) tell(problem, () => $RETURN(untouched));
    else $RETURN(context);
  });
}

/** Prices the order. If the technician has to do something first, returns a text that says so. */
function applyPriceBook(definition: Definition, entitle: (definition: Definition) => Entitlement): string | undefined {
  if (!headerOf(context).isSet("Is_Entitlement_Performed__c")) {
    const text = definition.text("EVER005_TAG087") || definition.text("TAG001");
    $EXPR.Logger.error(text);
    return text;
  }
  continueApplyPriceBook(context, definition, entitle(definition));
  return undefined;
}

function tell(text: string, goOn: () => void): void {
  if ($EXPR.showMessage) {
    $EXPR.showMessage({ type: "WARN", text, buttons: ["OK"], handler: goOn });
    return;
  }
  alert?.(text); // some pages don't give snippets access to `alert`
  goOn();
}

/** Messages are markup, and errors may quote what somebody has typed. */
function escaped(error: unknown): string {
  const text = error instanceof Error ? error.message : String(error);
  return text.replaceAll("&", "&amp;").replaceAll("<", "&lt;");
}
