/** Fills elements whose attribute `klor-data` says what they show. */
import { KLOR } from "#lib/utils";
import { AbstractInlineNodeProcessor } from "./inline-processors.ts";
import { AbstractNodeProcessor, MarkupNodeProcessor, type NodeToFill } from "./node-processor.ts";
import { fillWithMarkup } from "./record-text.ts";

export class DivNodeProcessor extends MarkupNodeProcessor {
  override process(item: NodeToFill): boolean {
    fillWithMarkup(item.node, this.textFor(item));
    return true;
  }
}

/** A cell shows its text as it is, even if it looks like markup. The only exception is a place to sign. */
export class TdNodeProcessor extends AbstractInlineNodeProcessor {
  override process(item: NodeToFill): boolean {
    const text = new Text(this.textFor(item));
    item.node.replaceChildren(text);
    this.processSignatureNodes(text.data, text);
    return true;
  }
}

/** The image appears as soon as it has been found. */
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
