/*
 * Resizes a scrolled page as a turning device or a rising keyboard would, and measures where its
 * content ends up. Both tests open a page that `keepPlace` watches, change its size, and let two
 * frames pass before they measure.
 */
import { expect, it, onTestFinished } from "vitest";
import { keepPlace } from "./kept-place.ts";

/**
 * Resize observers run after the frame callbacks, so the second callback sees what they changed in
 * the first frame.
 */
const frames = () => new Promise((pass) => requestAnimationFrame(() => requestAnimationFrame(pass)));

/** A page of 200 by 200 pixels that repeats a line 40 times. */
function openPage(line: string): HTMLElement {
  const end = new AbortController();
  const page = document.createElement("div");
  page.style.cssText = "width: 200px; height: 200px; overflow: auto; line-height: 0";
  page.innerHTML = line.repeat(40);
  document.body.append(page);
  onTestFinished(() => {
    end.abort();
    page.remove();
  });
  keepPlace(page, end.signal);
  return page;
}

it("keeps what is read in its place when the device is turned, also below another page", async () => {
  const page = openPage('<button class="x-button" style="width: 200px; height: 50px"></button>');
  // Its top is at 20 × 50 = 1000, so scrolling to 1010 leaves it 10 pixels above the edge.
  const line = page.children[20]!;
  const distance = () => line.getBoundingClientRect().top - page.getBoundingClientRect().top;

  // The place is noted only at "scrollend", so the page must not be resized earlier.
  const isThere = new Promise((pass) => page.addEventListener("scrollend", pass, { once: true }));
  page.scrollTop = 1010;
  await isThere;
  page.style.width = "400px"; // two lines side by side
  await frames();
  expect(distance()).toBe(-10);
  page.addEventListener("scroll", () => page.style.setProperty("width", "400px"), { once: true }); // and back at once
  page.style.width = "200px";
  await frames();
  expect(distance()).toBe(-10);
  // While hidden, the page can't be measured; its place has to wait until it is shown.
  page.style.display = "none";
  page.style.width = "200px";
  await frames();
  page.style.display = "";
  await frames();
  expect(distance()).toBe(-10);
});

it("keeps in sight what is typed while a keyboard comes up in several steps", async () => {
  const page = openPage('<div class="x-field"><input style="width: 180px; height: 30.4px"></div>');
  const field = page.querySelectorAll("input")[5]!;
  // Focus alone marks the field as being typed in; nothing has scrolled yet.
  field.focus();
  const isInSight = () => field.getBoundingClientRect().bottom < page.getBoundingClientRect().bottom + 1;
  await frames();
  page.style.height = "150px";
  await frames();
  expect(isInSight()).toBe(true);
  page.addEventListener("scroll", () => page.style.setProperty("height", "90px"), { once: true }); // before the scroll ends
  page.style.height = "120px";
  await frames();
  expect(isInSight()).toBe(true);
});
