/** Elements that say in their attribute `klor-data` what they show. */
import { KLOR } from "#lib/utils";
import { AbstractNodeProcessor, type NodeToFill } from "./node-processor.ts";
import { fillWithMarkup } from "./safe-markup.ts";

export class DivNodeProcessor extends AbstractNodeProcessor {
  override process(item: NodeToFill): boolean {
    fillWithMarkup(item.node, this.textFor(item));
    return true;
  }

  protected textFor(item: NodeToFill): string {
    return this.parseandreplaceExpressions(
      this._removeControlCharacters(item.node.getAttribute("klor-data") ?? ""),
      item,
    );
  }
}

/** A cell shows its text as it is, even if it looks like markup. */
export class TdNodeProcessor extends DivNodeProcessor {
  override process(item: NodeToFill): boolean {
    item.node.textContent = this.textFor(item);
    return true;
  }
}

/** The expression itself fills the image, as soon as it has been found. */
export class ImageNodeProcessor extends AbstractNodeProcessor {
  override process({ node, jsee, pendingNodeItems }: NodeToFill): boolean {
    jsee.evalExpression(this.expressionOf(node), { node, pendingNodeItems });
    return true;
  }
}

const engine = KLOR.Package("com.tarvonel.client.dpxopdocdelivery.engine");
engine.Class("DivNodeProcessor", DivNodeProcessor);
engine.Class("TdNodeProcessor", TdNodeProcessor);
engine.Class("ImageNodeProcessor", ImageNodeProcessor);
