/** Long ids end in three extra characters, for systems that ignore letter case. */
export function get15CharId(id: unknown): unknown {
  return typeof id === "string" && id.length === 18 ? id.slice(0, 15) : id;
}
