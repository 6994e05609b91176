const STYLE_END = "</style>";

/** Makes a page of a document's markup. Its first block of styles belongs into the head. */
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

/** The server puts what it gets into a page of its own. */
export function withoutPage(markup: string): string {
  return markup.replace(/<\/?(html|head)>/gi, "");
}

/** Names the device's pictures as they lie around the file with the markup: only the page knows their addresses. */
export function withPicturesAround(file: string, markup: string): string {
  const from = file.split("/");
  return markup.replace(/(?<=\ssrc=")(?!\/\/)[^"]*/g, (address) => {
    const to = address.split("/");
    const shared = to.findIndex((part, index) => part !== from[index]);
    return shared > 0 ? [...from.slice(shared, -1).fill(".."), ...to.slice(shared)].join("/") : address;
  });
}
