/*
 * Builds the handlers for what a page wants from the machine. Some wait for the device or for the
 * technician and answer with what came of it; others start something in another program and answer
 * at once. Files made here, signatures and PDFs, go through keep, which stores them and returns an
 * address for the page.
 */
import { writeFile } from "node:fs/promises";
import { type Commands, type LaptopContext, listOfOne, text } from "#container/laptop/commands";
import { mapLink, phoneLink, textMessageLink } from "#container/opener";
import { renderPdf } from "#container/pdf";

const SETTING_OFF = "Application Location Service Setting is disabled by the User";

/** What the page asks of the machine: scanner, links, mail, position, signatures and PDF files. */
export function deviceCommands({
  page,
  workspace: { files },
  device,
  network,
  switches,
  log,
}: LaptopContext): Commands {
  /** The page doesn't wait for these, so a failure is only logged. */
  const inPassing = (work: Promise<void>): string => {
    // The answer is given before the work is over, so a rejection can't reach the page any more.
    // Without this catch it would be an unhandled one.
    work.catch((error: Error) => log.write(error.message));
    return listOfOne("");
  };

  return {
    "MISC/SCAN": async () => listOfOne(await device.scan(page)),

    "MISC/BROWSER": async ({ link }) => {
      // Unlike LAUNCHURL this waits, so a link that can't be opened fails the command. An empty
      // link opens nothing.
      if (text(link)) await device.openLink(text(link));
      return "";
    },

    "MISC/LAUNCHURL": ({ Uri }) => inPassing(device.openLink(text(Uri))),

    "MISC/TEL": ({ phone }) => inPassing(device.openLink(phoneLink(text(phone)))),

    "MISC/SMS": ({ phone, message }) => inPassing(device.openLink(textMessageLink(text(phone), text(message)))),

    "MISC/GEO": (place) => inPassing(device.openLink(mapLink(place))),

    "MISC/EMAIL": ({ address, subject, message, attachmentFiles }) =>
      inPassing(device.writeMail(files, text(address), text(subject), text(message), places(attachmentFiles))),

    "MISC/SHARE": ({ files: shared }) => inPassing(device.writeMail(files, "", "", "", places(shared))),

    "LOCATION_TRACKING/default": async () => {
      const position = await device.locate(page);
      if (typeof position === "string") {
        // A text instead of a position is the reason why there is none. Any reason but "off"
        // reports the permission as "Success", although the command itself fails.
        const Permission = position === "off" ? SETTING_OFF : "Success";
        return { Status: false, Result: "Unable to determine location.", Permission };
      }
      const { latitude, longitude, accuracy } = position;
      return JSON.stringify({ location: { lat: `${latitude}`, lng: `${longitude}` }, accuracy: `${accuracy}` });
    },

    "SYSTEM_UTILITY/DISABLEAUTOLOCK": async () => {
      await page.ask("keepAwake", true);
      return "";
    },

    "SYSTEM_UTILITY/ENABLEAUTOLOCK": async () => {
      await page.ask("keepAwake", false);
      return "";
    },

    "MISC/SIGNATUREDEVICECHECK": () => (switches.hasSignaturePad ? "True" : "False"),

    "SIGNATURECAPTURE/DEFAULT": async ({ recordId, processId, uniqueName }) => {
      const picture = await page.ask("sign", null);
      // Stops before a file is stored, so a signature that was given up leaves none behind.
      if (picture === null) throw new Error("Nothing was signed");
      const name = `${text(processId)}_${text(recordId)}_${text(uniqueName)}.png`;
      return keep(name, Buffer.from(picture, "base64"));
    },

    "MISC/GENERATEPDF": async ({ recordId, processId, htmlContent }) => {
      const pdf = await renderPdf(text(htmlContent), files, network, page.locale);
      return listOfOne(await keep(`${text(processId)}_${text(recordId)}.pdf`, pdf));
    },

    "GENERATEREPORT/DEFAULT": () => {
      throw new Error("There is no report template of this name");
    },
  };

  /** Stores a file made for the page, which copies it to its final place. */
  async function keep(name: string, content: Buffer): Promise<string> {
    // The address is looked up by the name that add returns, which needn't be the one asked for.
    const stored = await files.add("Prepared", name, (draft) => writeFile(draft, content));
    return (await files.entry(`Prepared/${stored}`)).address;
  }
}

/**
 * Anything but a list counts as no attachments.
 */
function places(value: unknown): string[] {
  return Array.isArray(value) ? value.map(text) : [];
}
