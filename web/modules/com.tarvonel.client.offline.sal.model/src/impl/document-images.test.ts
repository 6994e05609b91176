/*
 * Takes one image name through three places and one call without a place, with the expression
 * engine and the query both faked. The fake query keeps its callback instead of calling it, so the
 * test decides when the answer arrives and can look at the pending list before and after.
 */
import { expect, it } from "vitest";
import "#lib/framework";
import { Event } from "#lib/api";
import { KLOR } from "#lib/utils";
import { provideImages } from "./document-images.ts";

it("lets a document wait until each place of an image is filled, and asks for the image once", () => {
  const asked: ((path?: string) => void)[] = [];
  const operations = KLOR.Package("com.tarvonel.client.offline.sal.model.dpxopdocdelivery.operations");
  operations.Class(
    "SubmitQuery",
    class {
      _performInternal(_: unknown, callback: (path?: string) => void): void {
        asked.push(callback);
      }
    },
  );
  let show = (_name: string, _parameters?: object): unknown => undefined;
  const jsee = {
    addInterceptor: (_macro: string, interceptor: typeof show) => {
      show = interceptor;
    },
    getProperty: () => ({ LOGO: "015" }),
  };
  provideImages(new Event("DPXOPDOCDELIVERY.JSEE_CREATED", undefined, { jsee }) as Parameters<typeof provideImages>[0]);

  const pending = new Set<string>();
  const pendingNodeItems = {
    addItem: (key: string) => pending.add(key),
    removeItem: (key: string) => pending.delete(key),
  };
  const sources: string[] = [];
  // Each place shares the one pending list. Only `src` is recorded, though the code sets a second
  // attribute too.
  const place = () => ({
    node: { setAttribute: (name: string, value: string) => name === "src" && sources.push(value) },
    pendingNodeItems,
  });
  show("LOGO", place());
  show("LOGO", place());
  expect([asked.length, pending.size]).toEqual([1, 1]);
  // This serves the two places that wait. The third takes the remembered path; had it asked again,
  // nobody would answer and only two sources would be there.
  asked[0]!("logo.png");
  show("LOGO", place());
  expect([sources, pending.size]).toEqual([["logo.png", "logo.png", "logo.png"], 0]);
  expect(show("LOGO")).toBe("/servlet/servlet.FileDownload?file=015");
});
