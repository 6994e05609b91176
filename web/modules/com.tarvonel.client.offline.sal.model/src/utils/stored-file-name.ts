/** What can't stand in the name of a file, or would lead out of its folder. */
const FORBIDDEN = /[/\\\p{Cc}]/gu;

/** The name under which the device keeps a file of the server. */
export function storedFileName(id: string, name: string): string {
  return `${id}_${name}`.replace(FORBIDDEN, "_");
}

/** The same as an SQL expression. */
export function storedFileNameSql(id: string, name: string): string {
  const codes = [..."/\\"].map((character) => character.charCodeAt(0));
  for (let code = 1; code < 160; code++) if (/\p{Cc}/u.test(String.fromCharCode(code))) codes.push(code);
  return codes.reduce((text, code) => `replace(${text}, char(${code}), '_')`, `${id} || '_' || ${name}`);
}
