import { withFallback } from "#lib/utils";
import { Facade } from "../nativeservice.ts";
import { execQuery } from "../utils/query.ts";

/** The address of a picture; nothing for one that the device doesn't have. */
export async function findImage(query: string): Promise<string | undefined> {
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
