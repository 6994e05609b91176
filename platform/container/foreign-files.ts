import { statSync } from "node:fs";

const BY_GROUP = 0o020;
const BY_EVERYBODY = 0o002;

/**
 * Refuses a file or folder that another user of the machine has prepared, or may write to: in a place like /tmp, anybody can
 * take a name before the technician does.
 */
export function refuseForeign(path: string): void {
  const found = statSync(path, { throwIfNoEntry: false });
  const [user, group] = [process.getuid?.(), process.getgid?.()];
  if (!found || user === undefined) return; // Windows has rights of another kind
  if (found.uid !== user)
    throw new Error(`${path} belongs to another user. Start as that one, or use a folder of your own`);
  // some systems let everybody's own group write, which has no other members
  const others = found.gid === group ? BY_EVERYBODY : BY_EVERYBODY | BY_GROUP;
  if (found.mode & others)
    throw new Error(
      `Other users may write to ${path}. Forbid it with: chmod go-w "${path}", or use a folder of your own`,
    );
}
