import { expect, it } from "vitest";
import { startOrg } from "#org/org";
import { openBrowser, reportRequests } from "./browser.ts";
import { Device, type Requests } from "./device.ts";
import { FilledDevice } from "./filled-device.ts";
import { swipe } from "./finger.ts";

type ExplorerUtils = typeof import("#modules/com.tarvonel.client.asterwell.offline.model/src/org/http");

const MACHINE = "a0I000000000001EAA";

it.for(["tablet", "phone", "laptop"] as const)(
  "opens the explorer over a record on a %s, and shows there what was changed in it",
  async (form) => {
    const filled = await FilledDevice.start(form);
    const { device } = filled;
    const { page } = device;
    const { explorer } = device;
    const window = explorer.owner();
    const title = (name: string) => page.getByText(name, { exact: true }).filter({ visible: true }).first();
    const open = async () => {
      await page.locator(".dpx-console-titlebar").getByRole("button", { name: "Actions" }).tap();
      await page.getByRole("button", { name: "Open tree view" }).dblclick();
    };

    await device.showRecord(MACHINE);
    await title("FM-20 No. 1001").waitFor();

    // a hurried technician taps twice, and goes back before anything is shown
    await open();
    await page.getByRole("button", { name: "Back", exact: true }).last().tap();
    await window.waitFor({ state: "detached" });

    await open();
    await explorer.getByRole("button", { name: "Search" }).waitFor();
    expect(await window.count()).toBe(1);
    for (const way of [-200, 200]) await swipe(page, way); // where nothing scrolls, a browser may take a swipe for going back
    device.container.pressBack();
    await page.keyboard.press("Escape");

    // a tap on the explorer removes a notice that covers it
    await page.evaluate(() => void KLOR.Msg.toast({ text: "Synced", duration: 600_000 }));
    const notice = page.getByRole("status").filter({ hasText: "Synced" });
    const { x, y, width, height } = (await notice.boundingBox())!;
    await page.touchscreen.tap(x + width / 3, y + height / 2);
    await notice.waitFor({ state: "hidden" });

    const user = await explorer.locator("body").evaluate(async () => {
      const { Facade } = KLOR.Package("com.tarvonel.client.offline.sal.model.nativeservice") as unknown as Requests;
      const login = Facade.createLoginInfoRequest().execute(undefined);
      return login.then(
        ({ data }) => data.UserName,
        () => Promise.resolve("nobody"),
      );
    });
    // on a laptop, the explorer's window reaches all services of the application, on a phone only a few
    expect(user).toBe(form === "laptop" ? "tech@demo.example" : "nobody");
    const refused = await explorer.locator("body").evaluate(() => {
      const { Http } = KLOR.Package("com.tarvonel.client.asterwell.offline.model.utils") as unknown as ExplorerUtils;
      return new Http().findAllowed("SELECT Unknown FROM Account");
    });
    expect(refused).toEqual([]); // the application has handled the org's refusal

    // go back while typing
    await explorer.getByRole("textbox", { name: "Name" }).fill("Old filler");
    await page.getByRole("button", { name: "Back", exact: true }).last().tap();
    await window.waitFor({ state: "detached" });
    await title("Old filler").waitFor();
    await filled.throwAway();
  },
);

it("starts the explorer alone on a laptop, in the language of the device", async () => {
  const [org, browser] = await Promise.all([startOrg(), openBrowser()]);
  const device = new Device(browser, "laptop", org.address, "de-DE");
  await device.start();
  const { page, container } = device;
  await reportRequests(page, true);
  const words = page.waitForRequest(/toolkit-lang-de\.js/);
  await page.route("**/asterwell-index.js", (route) => route.abort(), { times: 1 }); // as if the laptop had just left a network
  await device.openOwnExplorer();
  await device.signIn();
  await words;
  expect(page.url()).toBe(`${container.origin}/asterwell-index.html`);
  await device.throwAway();
  await browser.close();
  await org.stop();
});
