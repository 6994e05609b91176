/** What the name and the size of a file tell the technician. */

const IMAGE = /\.(jpe?g|png|gif|bmp|tiff?|jif|jfif|jp2|jpx|j2k|j2c|fpx|pcd)$/i;
const VIDEO =
  /\.(avi|divx|flv|mov|mp4|mpe?g4?|m4v|wmv|swf|webm|mkv|vob|og[gv]|drc|rm|rmvb|asf|m4p|mp2|mpe|mpv|svi|3g[p2]|mxf|roq|nsv)$/i;

/**
 * A null name is tested as empty text and matches no extension.
 */
export function isImage(name: string | null): boolean {
  return IMAGE.test(name ?? "");
}

export function isVideo(name: string | null): boolean {
  return VIDEO.test(name ?? "");
}

const UNITS = ["KB", "MB", "GB", "TB"];

/**
 * Zero, missing and non-numeric sizes all give "n/a".
 */
export function bytesToSize(bytes: number | string | undefined): string {
  let size = Number(bytes);
  if (!size) return "n/a";
  if (size < 1024) return `${size} Bytes`;
  let unit = -1;
  // 2621440 is divided twice, to 2.5 with unit 1, which gives "2.5 MB". Beyond the last unit,
  // sizes stay in TB.
  while (size >= 1024 && unit < UNITS.length - 1) {
    size /= 1024;
    unit++;
  }
  return `${size.toFixed(1)} ${UNITS[unit]}`;
}
