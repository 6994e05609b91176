/** What the ending of a name says, from the first that fits. */
const SIGNS: [endings: string[], sign: string][] = [
  [["pdf"], "icon-file-pdf"],
  [["txt"], "icon-file-text"],
  [["doc"], "icon-file-doc"],
  [["xls"], "icon-file-sheet"],
  [["zip"], "icon-file-zip"],
  [["jpg", "png", "tiff"], "icon-file-image"],
];

/** The sign for a kind of file. */
export function fileSign(name = ""): string {
  const ending = name.slice(name.lastIndexOf(".") + 1);
  return SIGNS.find(([endings]) => endings.some((known) => ending.includes(known)))?.[1] ?? "icon-file";
}
