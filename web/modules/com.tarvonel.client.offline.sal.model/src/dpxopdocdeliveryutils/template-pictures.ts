import { withFallback } from "#lib/utils";
import type { Row } from "../tables.ts";
import { execQuery } from "../utils/query.ts";
import { selectFrom } from "../utils/statements.ts";
import { wholeId } from "../utils/whole-id.ts";

const PICTURE = /<img\b(?:"[^"]*"|'[^']*'|[^"'>])*>/gi;
/** The address of a picture at the org, where only somebody who is signed in there can open it. */
const ADDRESS = /\ssrc\s*=\s*(["'])[^"']*\/servlet\/servlet\.FileDownload\?(?:[^"']*[&;])?file=(\w+)[^"']*\1/i;

/**
 * Has a template name its pictures as `IMAGE` does where it has their addresses at the org: the device finds its own pictures
 * by their names, also offline.
 */
export async function nameOwnPictures(template: string): Promise<string> {
  const idIn = (tag: string) => wholeId(ADDRESS.exec(tag)?.[2] ?? "");
  const Id = (template.match(PICTURE) ?? []).map(idIn).filter(Boolean);
  if (Id.length === 0) return template;
  const pictures = await withFallback(execQuery<Row<"Document">>({ query: selectFrom("Document", { Id }) }), () => []);
  const names = new Map(pictures.map((picture) => [picture.Id, picture.DeveloperName]));
  return template.replace(PICTURE, (tag) => {
    const name = names.get(idIn(tag));
    return name ? tag.replace(ADDRESS, "").replace(/\s*\/?>$/, ` klor-data="{{$F.IMAGE('${name}')}}">`) : tag;
  });
}
