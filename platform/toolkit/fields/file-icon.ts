/** Icons by file name extension. The first matching line counts. */
const ICONS: [endings: string[], icon: string][] = [
  [["pdf"], "icon-file-pdf"],
  [["txt"], "icon-file-text"],
  [["doc"], "icon-file-doc"],
  [["xls"], "icon-file-sheet"],
  [["zip"], "icon-file-zip"],
  [["jpg", "png", "tiff"], "icon-file-image"],
];

/** The icon for a kind of file. */
export function fileIcon(name = ""): string {
  const ending = name.slice(name.lastIndexOf(".") + 1);
  return ICONS.find(([endings]) => endings.some((known) => ending.includes(known)))?.[1] ?? "icon-file";
}
