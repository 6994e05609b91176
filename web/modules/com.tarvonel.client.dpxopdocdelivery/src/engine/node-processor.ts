import { BaseObject } from "#lib/api";
import { KLOR } from "#lib/utils";
import { AbstractNamedInstance, type InstanceConfiguration } from "#modules/com.tarvonel.client.runtime/src/api";
import { fillSlots } from "../expressions/functions.ts";
import { textOf } from "../expressions/values.ts";
import type { DeliveryEngineImpl } from "./delivery-engine.ts";
import type { EvaluationParameters, JSExpressionEngine } from "./js-expression-engine.ts";
import type { PendingNodeProcessCollection } from "./pending-node-items.ts";
import { asAttribute, asMarkup, asStyleValue, ownMarkup } from "./record-text.ts";

/** An element of the document that is to be filled. */
export interface NodeToFill extends EvaluationParameters {
  engine: DeliveryEngineImpl;
  jsee: JSExpressionEngine;
  node: Element;
  pendingNodeItems?: PendingNodeProcessCollection;
}

/** A text whose expressions have been replaced with "{0}", "{1}" and so on. */
export interface ParsedText {
  expression: string;
  found: boolean;
  /** The expressions with their braces. */
  items: string[];
}

interface ProcessorMapping {
  /** The name of the element, or of a kind of text. */
  nodeType: string;
  /** The full name of the class. */
  processor: string;
}

/** Fills one kind of element. */
export class AbstractNodeProcessor extends BaseObject {
  process(_item: NodeToFill): boolean {
    return true;
  }

  parseforExpressions(text = ""): ParsedText {
    const items: string[] = [];
    const expression = text.replace(/\{\{.*?\}\}/gs, (item) => `{${items.push(item) - 1}}`);
    return { expression, found: items.length > 0, items };
  }

  replaceExpressions({ expression, items }: ParsedText, item: NodeToFill): string {
    const values = items.map((each, index) => {
      const formula = this._removeControlCharacters(this._removeKLORCharacters(each));
      return item.jsee.evalExpression(formula, this.parametersFor(expression, index, item));
    });
    return this.format(expression, values);
  }

  parseandreplaceExpressions(text: string, item: NodeToFill): string {
    return this.replaceExpressions(this.parseforExpressions(text), item);
  }

  format(text: string, values: unknown[]): string {
    return fillSlots(text, values.map(textOf));
  }

  _removeControlCharacters(text: string): string {
    return text.replace(/[\n\r\t]/g, "");
  }

  /** Removes the braces of an expression. */
  _removeKLORCharacters(text: string): string {
    return text.slice(2, -2);
  }

  /** The parameters for the expression that stands at "{index}" in a text. */
  protected parametersFor(_text: string, _index: number, item: NodeToFill): EvaluationParameters {
    return item;
  }

  /** The element's `klor-data`, with its expressions filled. */
  protected textFor(item: NodeToFill): string {
    const text = this._removeControlCharacters(item.node.getAttribute("klor-data") ?? "");
    return this.parseandreplaceExpressions(text, item);
  }

  /** The element's own expression, without its braces. */
  protected expressionOf(node: Element): string {
    return this._removeKLORCharacters((node.getAttribute("klor-data") ?? "").trim()).trim();
  }
}

/** Fills an element with markup. Values that are plain text are escaped. */
export class MarkupNodeProcessor extends AbstractNodeProcessor {
  protected override parametersFor(text: string, index: number, item: NodeToFill): EvaluationParameters {
    const [tag] = /<[a-z][^<>]*$/i.exec(text.slice(0, text.indexOf(`{${index}}`))) ?? [];
    const asPart = /\sstyle\s*=[^=]*$/i.test(tag ?? "") ? asStyleValue : asAttribute;
    return { ...item, prepare: tag ? asPart : asMarkup };
  }

  override format(text: string, values: unknown[]): string {
    return super.format(
      text,
      values.map((value) => ownMarkup(textOf(value))),
    );
  }
}

/** Finds the processor for each element, as the modules have configured it. Each processor serves a whole document. */
export class NodeProcessor extends AbstractNamedInstance<ProcessorMapping> {
  readonly #classNames = new Map<string, string>();
  readonly #processors = new Map<string, AbstractNodeProcessor>();

  override initialize(_name: string, configurations: readonly InstanceConfiguration<ProcessorMapping>[]): void {
    for (const { nodeType, processor } of configurations.flatMap(({ data }) => data)) {
      this.#classNames.set(nodeType, processor);
    }
  }

  /** Returns false if there is no processor for such elements, or if it fails: the rest of the document is filled anyway. */
  process({ name, ...item }: NodeToFill & { name?: string }): boolean {
    const kind = name || item.node.tagName.toUpperCase();
    try {
      return this.#processorFor(kind)?.process(item) ?? false;
    } catch (error) {
      const logger = KLOR.getLoggingService().getLogger("DPXOPDOCDELIVERY-ENGINE-IMPL");
      logger.error(`${this.#classNames.get(kind)} can't fill an element: ${error}`);
      return false;
    }
  }

  #processorFor(name: string): AbstractNodeProcessor | undefined {
    const className = this.#classNames.get(name);
    if (className && !this.#processors.has(name)) this.#processors.set(name, KLOR.create(className));
    return this.#processors.get(name);
  }
}

const engine = KLOR.Package("com.tarvonel.client.dpxopdocdelivery.engine");
engine.Class("AbstractNodeProcessor", AbstractNodeProcessor);
engine.Class("NodeProcessor", NodeProcessor);
