/** Parses markup, and cleans it before any of it loads or runs. */
export function readCleaned(markup: string, clean: (content: DocumentFragment) => void): DocumentFragment {
  const { content } = Object.assign(document.createElement("template"), { innerHTML: markup });
  for (const comment of nodesIn<Comment>(content, NodeFilter.SHOW_COMMENT)) comment.remove();
  clean(content);
  // without an `alt`, browsers show an icon in place of a missing picture
  for (const picture of content.querySelectorAll("img:not([alt])")) picture.setAttribute("alt", "");
  const links = content.querySelectorAll(":is(a, area)[*|href]:not([*|href^='#'])");
  for (const link of links) link.setAttribute("target", "_blank"); // the document stays open
  content.normalize(); // joins the parts of an expression from which something was removed
  return content;
}

export function textsIn(root: Node): Text[] {
  return nodesIn<Text>(root, NodeFilter.SHOW_TEXT);
}

function nodesIn<Kind extends Node>(root: Node, kind: number): Kind[] {
  const nodes: Kind[] = [];
  const walker = document.createTreeWalker(root, kind);
  while (walker.nextNode()) nodes.push(walker.currentNode as Kind);
  return nodes;
}
