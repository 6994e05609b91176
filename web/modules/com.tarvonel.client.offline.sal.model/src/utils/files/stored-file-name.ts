import { type Sql, sql } from "#lib/utils/sql";

/** Characters that some systems don't allow in the name of a file, or that would lead out of its folder. */
const CHARACTERS = '/\\:*?"<>|';
const FORBIDDEN = new RegExp(String.raw`[${CHARACTERS.replace("\\", "\\\\")}\p{Cc}]`, "gu");

/** The name under which the device keeps a file of the server. */
export function storedFileName(id: string, name: string): string {
  return `${id}_${name}`.replace(FORBIDDEN, "_");
}

/** The same as an SQL expression. */
export function storedFileNameSql(id: Sql, name: Sql): Sql {
  const codes = Array.from({ length: 159 }, (_, index) => index + 1).filter((code) => {
    return String.fromCharCode(code).match(FORBIDDEN);
  });
  return codes.reduce((text, code) => sql`replace(${text}, char(${code}), '_')`, sql`${id} || '_' || ${name}`);
}
