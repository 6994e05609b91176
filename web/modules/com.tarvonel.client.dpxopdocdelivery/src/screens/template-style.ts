/** The selectors that mean the whole page in a template's rules. */
const PAGE = /(?<![\w.#-])(?:html\s+body|html|body)(?![\w-])(?=[^{}]*\{)/gi;

/**
 * Limits a template's style to its paper: a rule for "td" or "body" must not change the screen around it. The style elements
 * stay as they are, because the finished document includes them. Returns a function that removes the limited rules.
 */
export function confineStyle(root: Element, paper: string): () => void {
  const confined = new CSSStyleSheet();
  document.adoptedStyleSheets.push(confined);
  const confine = () => {
    const sheets = [...root.querySelectorAll("style")].flatMap(({ sheet }) => sheet ?? []);
    for (const sheet of sheets) sheet.disabled = true;
    const rules = sheets.flatMap(({ cssRules }) => [...cssRules].map(({ cssText }) => cssText.replace(PAGE, ":scope")));
    confined.replaceSync(`@scope (${paper}) {${rules.join("\n")}}`);
  };
  const observer = new MutationObserver(confine);
  observer.observe(root, { childList: true, subtree: true, characterData: true });
  return () => {
    observer.disconnect();
    document.adoptedStyleSheets = document.adoptedStyleSheets.filter((sheet) => sheet !== confined);
  };
}
