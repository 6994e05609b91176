/** Node has no XML parser, so tests bring one. It reads what the org writes: elements and texts, no comments. */
class XmlNode {
  static readonly TEXT_NODE = 3;
  readonly childNodes: XmlNode[] = [];

  constructor(
    readonly nodeType: number,
    readonly nodeName: string,
    readonly nodeValue: string | null = null,
  ) {}

  /** Callers look for an element that reports a parsing error. There never is one. */
  querySelector(): null {
    return null;
  }
}

class XmlParser {
  parseFromString(xml: string): XmlNode {
    const document = new XmlNode(9, "#document");
    const open = [document];
    for (const [, sign, name = "", text] of xml.matchAll(/<([/?]?)([\w:.-]+)[^>]*>|([^<]+)/g)) {
      const { childNodes } = open.at(-1)!;
      if (text) {
        childNodes.push(new XmlNode(XmlNode.TEXT_NODE, "#text", unescaped(text)));
      } else if (sign === "/") {
        open.pop();
      } else if (!sign) {
        const element = new XmlNode(1, name);
        childNodes.push(element);
        open.push(element);
      }
    }
    return document;
  }
}

const CHARACTERS: Record<string, string> = { "&amp;": "&", "&lt;": "<", "&gt;": ">", "&quot;": '"', "&#39;": "'" };

function unescaped(text: string): string {
  return text.replace(/&(?:\w+|#39);/g, (entity) => CHARACTERS[entity] ?? entity);
}

if (!("DOMParser" in globalThis)) Object.assign(globalThis, { DOMParser: XmlParser, Node: XmlNode });
