/*
 * Checks the feed of a record as a signed-in client sees it, by requests to a running org. Both
 * tests share one org and one technician, and what the second test writes stays there. The first
 * test counts on exactly three posts, so it has to run before the other.
 */
import { afterAll, beforeAll, expect, it } from "vitest";
import { type Org, startOrg } from "#org/org";
import { signIn, type Visitor } from "#org/testing/visitor";

const CHATTER = "/services/data/v35.0/chatter";
const MACHINE = "01t000000000001AAA";

interface Comments {
  items: { id: string; body: { messageSegments: object[] } }[];
  nextPageUrl: string | null;
}
interface Element {
  id: string;
  body: { text: string };
  actor: { displayName: string };
  capabilities: { comments: { page: Comments } };
}

let org: Org;
let technician: Visitor;
beforeAll(async () => {
  org = await startOrg();
  technician = await signIn(org);
});
afterAll(() => org.stop());

it("shows posts newest first with their comments, and more of both on further pages", async () => {
  type Feed = { elements: Element[]; nextPageUrl: string | null };
  const first = await technician.get<Feed>(`${CHATTER}/feeds/record/${MACHINE}/feed-elements?pageSize=2`);
  // The address of the next page carries the size of 2 along, so this page starts at the third
  // post and is the last.
  const second = await technician.get<Feed>(first.body.nextPageUrl!);
  const posts = [...first.body.elements, ...second.body.elements];
  expect(posts.map(({ actor }) => actor.displayName)).toEqual(["Erik Lund", "Jonas Weiss", "Maja Keller"]);
  expect(second.body.nextPageUrl).toBeNull();
  // The pieces keep everything between the links, even the single blank and the line break.
  expect(posts[0]!.capabilities.comments.page.items[0]!.body.messageSegments).toEqual([
    { type: "Text", text: "GO-1, see " },
    { type: "Link", text: "https://products.demo.example/go-1", url: "https://products.demo.example/go-1" },
    { type: "Text", text: " " },
    { type: "Hashtag", text: "#oil" },
    { type: "Text", text: "\nNever mix it." },
  ]);
  const { items, nextPageUrl } = posts[2]!.capabilities.comments.page;
  // Three of the four comments came with the post; the fourth is only on the page behind this
  // address.
  const rest = await technician.get<Comments>(nextPageUrl!);
  // Without the three characters of the prefix and the three check characters, an id is a running
  // number. 1 to 4 in order shows that no comment is lost or repeated between the pages.
  expect([...items, ...rest.body.items].map(({ id }) => Number(id.slice(3, 15)))).toEqual([1, 2, 3, 4]);
});

it("takes posts and comments", async () => {
  const write = (text: string) => ({ body: { messageSegments: [{ type: "Text", text }] }, subjectId: MACHINE });
  const post = await technician.post<Element>(`${CHATTER}/feed-elements`, write("Leak at the valve"));
  // The request names no author: the actor is whoever is signed in.
  expect(post.body).toMatchObject({ body: { text: "Leak at the valve" }, actor: { displayName: "Erik Lund" } });
  const comments = `${CHATTER}/feed-elements/${post.body.id}/capabilities/comments/items`;
  const comment = await technician.post(comments, write("Replaced"));
  expect(comment.body).toMatchObject({ body: { text: "Replaced" }, feedElement: { id: post.body.id } });
});
