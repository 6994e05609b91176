import { withFallback } from "#lib/utils";
import type { Sql } from "#lib/utils/sql";
import { Facade } from "../nativeservice.ts";
import { execQuery } from "../utils/query.ts";

/** Returns the address of a picture, or nothing if the device doesn't have it. */
export async function findImage(query: Sql): Promise<string | undefined> {
  const rows = execQuery<{ Id: string; DeveloperName: string; Type: string }>({ query });
  const [image] = await withFallback(rows, () => []);
  const folder = image && (await findDownloads());
  return folder ? `${folder}\\${image.Id}_${image.DeveloperName}.${image.Type}` : undefined;
}

/** Returns the address of the download folder. */
export function findDownloads(): PromiseLike<string | null> {
  const request = Facade.createInstallationsRequest().execute(undefined);
  return withFallback(
    request.then(({ data }) => data),
    () => null,
  );
}
