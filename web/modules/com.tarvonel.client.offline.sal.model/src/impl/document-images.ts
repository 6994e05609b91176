/** Fills the images of output documents from the device. */

import type { Event } from "#lib/api";
import { KLOR } from "#lib/utils";
import { sql } from "#lib/utils/sql";

/** Evaluates the expressions of one document. */
interface ExpressionEngine {
  addInterceptor(macro: string, interceptor: (imageName: string, parameters?: Parameters) => string | undefined): void;
  getProperty(name: "ImageNameId"): Record<string, string> | undefined;
}

interface Parameters {
  /** The image element that is being filled. */
  node?: Element;
  /** The document's text is taken once this list is empty. */
  pendingNodeItems?: { addItem(key: string, value: string): void; removeItem(key: string): void };
}

interface ImageQuery {
  _performInternal(
    request: { queryConfig: { api: string; fields: string; condition: string } },
    callback: (path?: string) => void,
    context: unknown,
  ): void;
}

const QUERY = "com.tarvonel.client.offline.sal.model.dpxopdocdelivery.operations.SubmitQuery";

export function provideImages({ data }: Event<{ jsee: ExpressionEngine }>): void {
  const engine = data!.jsee;
  // Paths found so far, for this engine only, since each event makes new maps. A search without a
  // result isn't remembered, so the next place with that name asks again.
  const paths = new Map<string, string>();
  // Places by image name while the query runs. An entry tells later calls to join the list instead
  // of sending a query of their own.
  const waiting = new Map<string, Element[]>();

  engine.addInterceptor("$IMAGE", (name, { node, pendingNodeItems } = {}) => {
    if (!node) return addressOnServer(engine, name);
    if (!pendingNodeItems) return "";
    const path = paths.get(name);
    const others = waiting.get(name);
    if (path) showImage(node, name, path);
    else if (others) others.push(node);
    else {
      const nodes = [node];
      // Must come before the query. If the callback ran at once and the entry were made after it,
      // nothing would delete the entry, and places of an image that wasn't found would go on
      // joining a list that nobody serves.
      waiting.set(name, nodes);
      // The name is added once, however many places wait for it.
      pendingNodeItems.addItem(name, name);
      findImage(name, (found) => {
        if (found) paths.set(name, found);
        // Without a path the places stay as they are, but the name still leaves both lists, so a
        // missing image can't hold up the document.
        for (const each of found ? nodes : []) showImage(each, name, found!);
        waiting.delete(name);
        // Comes last because the document's text may be taken as soon as the list is empty; the
        // places must have their `src` by then.
        pendingNodeItems.removeItem(name);
      });
    }
    return undefined;
  });
}

/** The name is for the server, which looks up the image when it prints the document. */
function showImage(place: Element, name: string, path: string): void {
  place.setAttribute("src", path);
  place.setAttribute("klor-data", name);
}

function findImage(name: string, callback: (path?: string) => void): void {
  const condition = String(sql`DeveloperName = ${name}`);
  const queryConfig = { api: "Document", fields: "Id, Description, DeveloperName, Type", condition };
  KLOR.create<ImageQuery>(QUERY)._performInternal({ queryConfig }, callback, undefined);
}

/**
 * With `{ LOGO: "015" }` as the property, "LOGO" gives an address that ends in `file=015`. A name
 * without an id is logged and gives an empty text.
 */
function addressOnServer(engine: ExpressionEngine, name: string): string {
  const id = engine.getProperty("ImageNameId")?.[name];
  if (id) return `/servlet/servlet.FileDownload?file=${id}`;
  KLOR.getLoggingService().getLogger().error(`Image was not found in collection: ${name}`);
  return "";
}
