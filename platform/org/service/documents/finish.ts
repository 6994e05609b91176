import type { Crm } from "#org/crm/crm";
import type { CrmRecord } from "#org/crm/records";
import type { State } from "#org/state";
import { printDocument } from "../../../print.ts";

/** Documents that are being printed, so that a repeated request waits for the same one. */
const underWay = new WeakMap<State, Map<string, Promise<void>>>();

/** Makes a PDF of a record's uploaded document, and attaches it to the record in place of the document. */
export function finishDocument(id: string, crm: Crm, state: State): Promise<void> {
  const printing = underWay.get(state) ?? new Map<string, Promise<void>>();
  underWay.set(state, printing);
  const existing = printing.get(id);
  if (existing) return existing;
  const finished = finish(id, crm, state).finally(() => printing.delete(id));
  printing.set(id, finished);
  return finished;
}

async function finish(id: string, crm: Crm, { contents }: State): Promise<void> {
  const document = crm.find(id);
  if (!document) return; // it was printed before
  const html = withPictures(contents.get(id)?.toString() ?? "", document, crm);
  const readPicture = async (path: string) => contents.get(path.slice(1));
  const pdf = await printDocument(html, { format: "A4", readPicture });
  const { Id } = crm.insert("Attachment", {
    ParentId: document["ParentId"],
    Name: `${String(document["Name"]).replace(/\.html$/i, "")}.pdf`,
    ContentType: "application/pdf",
    BodyLength: pdf.length,
  });
  contents.set(Id, pdf);
  crm.remove(id);
}

/** Has the pictures loaded from the org by their names, since their addresses lead to the device. */
function withPictures(html: string, document: CrmRecord, crm: Crm): string {
  const attached = crm.whereAny("Attachment", "ParentId", [document["ParentId"] ?? null]);
  return html.replace(/<img\b(?:"[^"]*"|[^">])*>/gi, (tag) => {
    const name = /\sklor-data="([^"]*)"/i.exec(tag)?.[1]?.replaceAll("&amp;", "&");
    const picture =
      attached.find(({ Name }) => Name === name) ?? crm.whereAny("Document", "DeveloperName", [name ?? ""])[0];
    return picture ? tag.replace(/\ssrc="[^"]*"/i, "").replace(/^<img/i, `<img src="/${picture.Id}"`) : tag;
  });
}
