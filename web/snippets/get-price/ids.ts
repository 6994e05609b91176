/** Ids have three more characters where letter case doesn't count. */
export function get15CharId(id: unknown): unknown {
  return typeof id === "string" && id.length === 18 ? id.slice(0, 15) : id;
}
