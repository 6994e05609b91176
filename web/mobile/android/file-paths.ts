/** Stored paths begin with a placeholder for a base folder, whose real place differs between devices. */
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

/**
 * Converts a stored path into one of the file system. Names also come from the server, so a path that leaves its folder is
 * refused.
 */
export function convertBaseDirectory(path: string): string {
  const slashed = path.replaceAll("\\", "/").replaceAll("//", "/");
  const converted = FOLDERS.reduce((result, [token, folder]) => result.replace(token, folder), slashed);
  if (converted.split("/").includes("..")) throw new Error("The path leaves its folder");
  return dataFolder + converted;
}
