const STYLE_END = "</style>";

/** Turns a document's markup into a complete page, with its first style block in the head. */
export function wrapDocument(content: string): string {
  const start = content.indexOf("<style");
  const end = content.indexOf(STYLE_END, start);
  const hasStyles = start >= 0 && end >= 0;
  const styles = hasStyles ? content.slice(content.indexOf(">", start) + 1, end) : "";
  const rest = hasStyles ? content.slice(0, start) + content.slice(end + STYLE_END.length) : content;
  return [
    `<html><head><style type="text/css">${styles}</style>`,
    ` <style>body {font-family: Arial Unicode MS;}</style></head>${rest}</html>`,
  ].join("");
}

/** Removes the page around the markup again, since the server adds its own. */
export function withoutPage(markup: string): string {
  return markup.replace(/<\/?(html|head)>/gi, "");
}

/**
 * Replaces the addresses of pictures on the device, which only work on the page, with paths relative to the file that
 * contains the markup.
 */
export function withPicturesAround(file: string, markup: string): string {
  const from = file.split("/");
  return markup.replace(/(?<=\ssrc=")(?!\/\/)[^"]*/g, (address) => {
    const to = address.split("/");
    const shared = to.findIndex((part, index) => part !== from[index]);
    return shared > 0 ? [...from.slice(shared, -1).fill(".."), ...to.slice(shared)].join("/") : address;
  });
}
