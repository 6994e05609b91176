/** Processors for texts that are directly in an element. */
import { KLOR } from "#lib/utils";
import { fillSlots } from "../expressions/functions.ts";
import { SIGNATURE_END, SIGNATURE_START } from "../expressions/signature.ts";
import { textOf } from "../expressions/values.ts";
import { AbstractNodeProcessor, type NodeToFill, type ParsedText } from "./node-processor.ts";
import { asMarkup, asStyleValue, fillWithMarkup, keepDirection, markLines, TEXT_ONLY } from "./record-text.ts";
import { safeStyles } from "./safe-markup.ts";

export class AbstractInlineNodeProcessor extends AbstractNodeProcessor {
  override process(item: NodeToFill): boolean {
    this.processChildNodes(item);
    return true;
  }

  processChildNodes(item: NodeToFill): void {
    let next = item.node.firstChild;
    while (next) {
      const child = next;
      next = child.nextSibling;
      if (child.nodeType !== Node.TEXT_NODE || !child.nodeValue!.includes("{{")) continue;
      const text = this.parseandreplaceExpressions(child.nodeValue!, item);
      if (!this.processSignatureNodes(text, child as Text)) child.nodeValue = text;
    }
  }

  /** A text with a place to sign becomes markup, so its other values are filled in as such. */
  override replaceExpressions(text: ParsedText, item: NodeToFill): string {
    const filled = super.replaceExpressions(text, item);
    if (!filled.includes(SIGNATURE_START) || item.node.closest(TEXT_ONLY)) return filled;
    return super.replaceExpressions(text, { ...item, prepare: asMarkup });
  }

  override format(text: string, values: unknown[]): string {
    const texts = values.map((value) => keepDirection(markLines(textOf(value))));
    return fillSlots(text, texts);
  }

  /** Turns a text with a place to sign into markup, piece by piece. Where only text can be, the place is left out. */
  processSignatureNodes(text: string, node: Text): boolean {
    const ends = [SIGNATURE_START, SIGNATURE_END] as const;
    const pieces = this.processTextWithDelimiters(text, ...ends, SIGNATURE_START.length, SIGNATURE_END.length);
    if (pieces.length === 0) return false;
    if (node.parentElement!.closest(TEXT_ONLY)) {
      node.data = pieces.filter((_, index) => index % 2 === 0).join("");
      return true;
    }
    const spans = pieces.map((piece) => {
      const span = document.createElement("span");
      fillWithMarkup(span, piece);
      return span;
    });
    const place = document.createElement("span");
    place.append(...spans);
    node.replaceWith(place);
    return true;
  }

  /** The texts before, between and after the markers, in order. Empty for a text without markers. */
  processTextWithDelimiters(
    text: string,
    start: string,
    end: string,
    startLength: number,
    endLength: number,
  ): string[] {
    const pieces: string[] = [];
    let rest = text;
    for (;;) {
      const [from, to] = [rest.indexOf(start), rest.indexOf(end)];
      if (from < 0 || to < from) break;
      pieces.push(rest.slice(0, from), rest.slice(from + startLength, to));
      rest = rest.slice(to + endLength);
    }
    return pieces.length > 0 ? [...pieces, rest] : [];
  }
}

export class InlineStyleNodeProcessor extends AbstractInlineNodeProcessor {
  override processChildNodes(item: NodeToFill): void {
    const { engine, node } = item;
    const rules = node.textContent;
    node.textContent = safeStyles(this.parseandreplaceExpressions(rules, { ...item, prepare: asStyleValue }), rules);
    // only style elements of the page itself, not those within drawings
    if (node instanceof HTMLStyleElement) engine.__processedStyleNodeValue ||= node.outerHTML;
  }
}

const engine = KLOR.Package("com.tarvonel.client.dpxopdocdelivery.engine");
engine.Class("AbstractInlineNodeProcessor", AbstractInlineNodeProcessor);
engine.Class("InlineStyleNodeProcessor", InlineStyleNodeProcessor);

const ALIKE = "Div Strong Underline Italic Para Pre Heading Span EM Strike Sub Sup Ol Li Ul Bold TD TH".split(" ");
for (const name of ALIKE) {
  engine.Class(`Inline${name}NodeProcessor`, class extends AbstractInlineNodeProcessor {});
}
