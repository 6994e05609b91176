import { expect, it, onTestFinished } from "vitest";
import { keepPlace } from "./kept-place.ts";

const frames = () => new Promise((pass) => requestAnimationFrame(() => requestAnimationFrame(pass)));

it("keeps what is read in its place when the device is turned, also below another page", async () => {
  const end = new AbortController();
  const page = document.createElement("div");
  page.style.cssText = "width: 200px; height: 200px; overflow: auto; line-height: 0";
  page.innerHTML = '<button class="x-button" style="width: 200px; height: 50px"></button>'.repeat(40);
  document.body.append(page);
  onTestFinished(() => {
    end.abort();
    page.remove();
  });
  keepPlace(page, end.signal);
  const line = page.children[20]!;
  const distance = () => line.getBoundingClientRect().top - page.getBoundingClientRect().top;

  const isThere = new Promise((pass) => page.addEventListener("scrollend", pass, { once: true }));
  page.scrollTop = 1010;
  await isThere;
  page.style.width = "400px"; // two lines beside each other
  await frames();
  expect(distance()).toBe(-10);
  page.style.display = "none";
  page.style.width = "200px";
  await frames();
  page.style.display = "";
  await frames();
  expect(distance()).toBe(-10);
});
