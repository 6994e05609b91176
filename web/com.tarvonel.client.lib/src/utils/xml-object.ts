import { KLOR } from "#lib/utils/klor";

declare module "#lib/utils/klor" {
  interface Klor {
    XMLObj: typeof XMLObj;
  }
}

type Name = string | null;

/** An XML document in which elements and attributes can be found by name, and also by namespace. */
export class XMLObj {
  readonly xmlDoc: Document;
  readonly documentElement: Element;
  /** The address of each prefix; empty unless requested in the constructor. */
  readonly namespaces: Record<string, string> = {};

  constructor(
    readonly xmlData: string | Document,
    withNamespaces = false,
  ) {
    this.xmlDoc = typeof xmlData === "string" ? KLOR.stringToXML(xmlData)! : xmlData;
    this.documentElement = this.xmlDoc.documentElement;
    if (!withNamespaces) return;
    for (const { prefix, namespaceURI } of [this.documentElement, ...this.getElementsByTagName("*")]) {
      if (prefix) this.namespaces[prefix] = namespaceURI ?? "";
    }
  }

  getElementName(element: Element): string {
    return element.nodeName;
  }

  getChildElements(element: Element): Element[] {
    return [...element.children];
  }

  getFirstChildElement(element: Element): Element | null {
    return element.firstElementChild;
  }

  /** All elements of that name below the parent, or in the whole document if there is no parent. */
  getElementsByTagName(name: string, namespace?: Name, parent?: Element | null): Element[] {
    const top = parent ?? this.documentElement;
    return [...(namespace ? top.getElementsByTagNameNS(namespace, name) : top.getElementsByTagName(name))];
  }

  getFirstElementByTagName(name: string, namespace?: Name, parent?: Element | null): Element | null {
    return this.getElementsByTagName(name, namespace, parent)[0] ?? null;
  }

  getAttributeValue(name: string, namespace?: Name, element?: Element | null): string | null {
    if (!element) return null;
    return namespace ? element.getAttributeNS(namespace, name) : element.getAttribute(name);
  }

  getAttributeValueAsInt(name: string, namespace?: Name, element?: Element | null): number {
    return Number.parseInt(this.getAttributeValue(name, namespace, element) || "0", 10);
  }

  getPrefix4NS(namespace?: Name): string {
    return Object.keys(this.namespaces).find((prefix) => this.namespaces[prefix] === namespace) ?? "";
  }
}

KLOR.XMLObj = XMLObj;
