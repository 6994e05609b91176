import { readCleaned } from "./safe-markup.ts";

/** Elements that run code, load another page, or would change the screen around the document. */
const BEYOND = "script, noscript, template, iframe, frame, object, embed, base, link, meta";
const SCRIPT_ADDRESS = /(?:^|;)javascript:/i;

/** Reads a template. Like the application's own code it comes from the office, so it may show anything. */
export function readTemplate(template: string): DocumentFragment {
  return readCleaned(template, (content) => {
    for (const element of content.querySelectorAll(BEYOND)) element.remove();
    for (const element of content.querySelectorAll("*")) {
      if (givesWay(element)) element.replaceWith(...element.childNodes);
      for (const { name, value } of [...element.attributes]) {
        if (isUnsafe(element, name, value)) element.removeAttribute(name);
      }
    }
  });
}

/**
 * Whether an element is replaced with its content. Forms are, since the Enter key would send them and leave the application,
 * and so are the elements that word processors invent.
 */
function givesWay(element: Element): boolean {
  return element instanceof HTMLFormElement || element instanceof HTMLUnknownElement;
}

function isUnsafe({ localName }: Element, name: string, value: string): boolean {
  if (name === "name") return localName === "img"; // an image named "body" would take the place of `document.body`
  return name.startsWith("on") || SCRIPT_ADDRESS.test(value.replace(/[\0-\x20]/g, ""));
}
