/** Stored paths begin with the name of a base folder, which every device keeps elsewhere. */
const FOLDERS: [token: string, folder: string][] = [
  ["{ReportTemplateFolder}/", "Download/"],
  ["{DownloadDirectory}/", "Download/"],
  ["{TroubleshootDocumentDirectory}/", "TroubleshootDocuments/"],
  ["{UploadDirectory}/", "Upload/"],
];

let dataFolder = "";

/** The application's own folder, relative to the root of the file system. */
export function setDataFolder(folder: string): void {
  dataFolder = folder;
}

/** The path in the file system. Names come from the server too: one that leaves its folder is refused. */
export function convertBaseDirectory(path: string): string {
  const slashed = path.replaceAll("\\", "/").replaceAll("//", "/");
  const converted = FOLDERS.reduce((result, [token, folder]) => result.replace(token, folder), slashed);
  if (converted.split("/").includes("..")) throw new Error("The path leaves its folder");
  return dataFolder + converted;
}
