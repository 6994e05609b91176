// The tokens of a statement: words, quoted names, comments and single characters.
const TOKEN =
  /'(?:[^']|'')*'|"(?:[^"]|"")*"|`(?:[^`]|``)*`|\[[^\]]*\]|--.*|\/\*[\s\S]*?\*\/|[\p{L}_$][\p{L}\p{N}_$]*|\S/gu;

/**
 * The column names of a SELECT's records, in the letter case that the SELECT uses. The database itself returns them as the
 * table spells them, which is right only for the columns that "*" selects.
 */
export function columnNames(select: string, namesOfTheTable: string[]): string[] {
  const items = selectedItems(select);
  const firstStar = items.findIndex((item) => item.at(-1) === "*");
  const before = firstStar < 0 ? items.length : firstStar;
  const after = items.length - 1 - items.findLastIndex((item) => item.at(-1) === "*");
  return namesOfTheTable.map((name, index) => {
    const fromEnd = namesOfTheTable.length - index;
    const item = index < before ? items[index] : fromEnd <= after ? items.at(-fromEnd) : undefined;
    const written = item && plainName(item);
    return written?.toLowerCase() === name.toLowerCase() ? written : name;
  });
}

/** The tokens of each item between the outermost SELECT and its FROM. */
function selectedItems(select: string): string[][] {
  const items: string[][] = [[]];
  let depth = 0;
  let isInList = false;
  for (const [token] of select.matchAll(TOKEN)) {
    if (token.startsWith("--") || token.startsWith("/*")) continue;
    if (token === ")") depth--;
    if (depth === 0 && isInList && /^from$/i.test(token)) break;
    if (depth === 0 && isInList && token === ",") items.push([]);
    else if (isInList) items.at(-1)!.push(token);
    if (depth === 0 && !isInList) isInList = /^select$/i.test(token);
    if (token === "(") depth++;
  }
  return items;
}

/** The name of an item that is nothing but a column: `Name`, `account.Name`, "DISTINCT Name". */
function plainName(item: string[]): string | undefined {
  const path = item.filter((token) => !/^(distinct|all)$/i.test(token));
  const isPath = path.every((token, index) => (index % 2 === 1 ? token === "." : token !== "."));
  return isPath ? path.at(-1)?.replace(/^["`[](.*)["`\]]$/, "$1") : undefined;
}
