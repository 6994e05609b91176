/*
 * Reads text from a PDF without a PDF library. It indexes the objects by number, goes from each
 * page to its content stream, and turns the glyph codes there into characters with the ToUnicode
 * table of the font in use. This relies on objects that stand uncompressed in the file and on
 * deflated streams.
 */
import { inflateSync } from "node:zlib";

/** The text on each page of a PDF that Chromium has made. Ligatures, such as that of "fi", are read as separate letters. */
export function textOfPages(pdf: Buffer): string[] {
  const objects = new Map<string, string>();
  // Latin-1 maps each byte to one character and back, so compressed streams survive as strings
  // until they are inflated.
  for (const [, id, body] of pdf.toString("latin1").matchAll(/(?:^|\n)(\d+) 0 obj\s([\s\S]*?)\sendobj/g)) {
    objects.set(id!, body!);
  }
  const streamOf = (id = "") => {
    const [, data = ""] = /stream\r?\n([\s\S]*)\r?\nendstream/.exec(objects.get(id) ?? "") ?? [];
    return inflateSync(Buffer.from(data, "latin1")).toString("latin1");
  };
  const alphabets = new Map<string, Map<string, string>>();
  const alphabetOf = (font: string) => {
    const known = alphabets.get(font) ?? readAlphabet(streamOf(reference("ToUnicode", objects.get(font))));
    alphabets.set(font, known);
    return known;
  };
  // Leaves out the "/Type /Pages" nodes. The pages keep the order in which their objects stand in
  // the file.
  const pages = [...objects.values()].filter((body) => /\/Type \/Page\b(?!s)/.test(body));
  return pages.map((page) =>
    readText(streamOf(reference("Contents", page)), (name) => alphabetOf(reference(name, page)!)),
  );
}

function reference(name: string, body = ""): string | undefined {
  return new RegExp(`/${name} (\\d+) 0 R`).exec(body)?.[1];
}

/** Returns the text block by block, each on a line of its own. */
function readText(content: string, alphabetOf: (font: string) => Map<string, string>): string {
  let alphabet = new Map<string, string>();
  let text = "";
  // A font holds until the next Tf. "<00240025>" is two glyphs, 0024 and 0025, and ET ends a
  // block.
  for (const [token, font, glyphs] of content.matchAll(/\/(F\d+) [\d.]+ Tf|<([0-9A-Fa-f]+)>|\bET\b/g)) {
    if (font) alphabet = alphabetOf(font);
    else if (glyphs) text += (glyphs.match(/.{4}/g) ?? []).map((glyph) => alphabet.get(glyph) ?? "").join("");
    else if (token === "ET") text += "\n";
  }
  return text.normalize("NFKC");
}

/** Which characters each glyph of a font stands for. */
function readAlphabet(map: string): Map<string, string> {
  const alphabet = new Map<string, string>();
  // One glyph can stand for several characters: "00660069" gives "fi".
  const letters = (codes: string) =>
    String.fromCharCode(...(codes.match(/.{4}/g) ?? []).map((code) => Number.parseInt(code, 16)));
  for (const [, list = ""] of map.matchAll(/beginbfchar([\s\S]*?)endbfchar/g)) {
    for (const [, glyph, codes] of list.matchAll(/<(\w+)>\s*<(\w+)>/g)) alphabet.set(glyph!, letters(codes!));
  }
  for (const [, list = ""] of map.matchAll(/beginbfrange([\s\S]*?)endbfrange/g)) {
    for (const range of list.matchAll(/<(\w+)>\s*<(\w+)>\s*<(\w+)>/g)) {
      const [first, last, code] = range.slice(1).map((number) => Number.parseInt(number, 16)) as [
        number,
        number,
        number,
      ];
      for (let glyph = first; glyph <= last; glyph++) {
        // Glyphs are looked up by their spelling, so 42 has to become "002A" again.
        alphabet.set(glyph.toString(16).toUpperCase().padStart(4, "0"), String.fromCharCode(code + glyph - first));
      }
    }
  }
  return alphabet;
}
