import { readCleaned } from "./safe-markup.ts";

/** What runs, loads another page, or would change the screen around the document. */
const BEYOND = "script, noscript, template, iframe, frame, object, embed, base, link, meta";
const SCRIPT_ADDRESS = /(?:^|;)javascript:/i;

/** Reads a template. It comes from the office, as the application's own code does, and may show what it likes. */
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
 * Whether only an element's content stays: the Enter key would send a form and leave the application, and word processors
 * invent elements.
 */
function givesWay(element: Element): boolean {
  return element instanceof HTMLFormElement || element instanceof HTMLUnknownElement;
}

function isUnsafe({ localName }: Element, name: string, value: string): boolean {
  if (name === "name") return localName === "img"; // an image named "body" would take the place of `document.body`
  return name.startsWith("on") || SCRIPT_ADDRESS.test(value.replace(/[\0-\x20]/g, ""));
}
