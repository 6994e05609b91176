import { withFallback } from "#lib/utils";
import { Facade } from "../nativeservice.ts";
import { execQuery } from "../utils/query.ts";
import { sqlName } from "../utils/statements.ts";

/** Names a picture of templates in the list that the device has of them. */
export interface ImageQuery {
  api: string;
  /** Columns, with commas between them. */
  fields: string;
  condition?: string;
}

/** Where the page finds a picture; nothing for one that the device doesn't have. */
export async function findImage({ api, fields, condition }: ImageQuery): Promise<string | undefined> {
  const query = `SELECT ${fields} FROM ${sqlName(api)}${condition ? ` WHERE ${condition}` : ""}`;
  const rows = execQuery<{ Id: string; DeveloperName: string; Type: string }>({ query });
  const [image] = await withFallback(rows, () => []);
  const folder = image && (await findDownloads());
  return folder ? `${folder}\\${image.Id}_${image.DeveloperName}.${image.Type}` : undefined;
}

/** The address of the folder for downloads. */
export function findDownloads(): PromiseLike<string | null> {
  const request = Facade.createInstallationsRequest().execute(undefined);
  return withFallback(
    request.then(({ data }) => data),
    () => null,
  );
}
