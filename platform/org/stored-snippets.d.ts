/** The texts of the stored snippets by name; tools/snippets.mjs makes them. */
declare module "stored-snippets" {
  const snippets: Record<string, string>;
  export default snippets;
}
