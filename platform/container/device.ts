import { randomUUID } from "node:crypto";
import { copyFile } from "node:fs/promises";
import { basename } from "node:path";
import { type Files, writeChunks } from "#container/files";
import { mailDraft } from "#container/mail-draft";
import { isDocument, mailLink, type Opener, outsideLink } from "#container/opener";
import type { Page } from "#container/page";
import type { Position } from "#container/page/wire";
import type { Switches } from "#container/switches";

/** Thrown when the technician has cancelled what the device asked for. */
export class Cancelled extends Error {}

/** A file that a window is about to send, and where it goes. */
interface Expected {
  files: Files;
  folder: string;
  /** Why it could not be stored. */
  failure?: Error;
}

/** The machine on which the application runs. If it lacks something, such as a camera, it asks the technician instead. */
export class Device {
  /** Files that the windows are sending, by their tickets. */
  readonly #expected = new Map<string, Expected>();

  constructor(
    private readonly switches: Switches,
    private readonly open: Opener,
    private readonly programs: readonly string[] = [],
  ) {}

  /** Asks the technician to type the bar code, since there is no camera to read it. */
  async scan(page: Page): Promise<{ text: string; cancelled: boolean }> {
    const text = this.switches.scannedText === undefined ? await page.ask("scan", null) : this.switches.scannedText;
    return { text: text ?? "", cancelled: text === null };
  }

  async locate(page: Page): Promise<Position | "off" | "unknown"> {
    return this.switches.locationOff ? "off" : page.ask("locate", null);
  }

  async openLink(link: string): Promise<void> {
    await this.open(outsideLink(link, this.programs));
  }

  async openFile(path: string): Promise<void> {
    if (!isDocument(path)) throw new Error("Files of this kind are not opened");
    await this.open(path);
  }

  /** Opens a message with the files attached, for the technician to send. */
  async writeMail(files: Files, address: string, subject: string, message: string, attached: string[]): Promise<void> {
    if (attached.length === 0) return this.open(mailLink(address, subject, message));
    const attachments = await Promise.all(
      attached.map(async (place) => ({ name: (await files.entry(place)).name, content: await files.read(place) })),
    );
    const draft = "Prepared/message.eml";
    await files.write(draft, mailDraft({ address, subject, message, attachments }));
    await this.open(files.locate(draft));
  }

  /** Copies a file that the technician picks into a folder. Returns the copy's name. */
  async chooseFile(page: Page, files: Files, folder: string, mimeType: string): Promise<string> {
    const { chosenFile } = this.switches;
    if (chosenFile) return files.add(folder, basename(chosenFile), (draft) => copyFile(chosenFile, draft));
    const ticket = randomUUID();
    const expected: Expected = { files, folder };
    this.#expected.set(ticket, expected);
    const name = chosenFile === null ? null : await page.ask("chooseFile", { ticket, mimeType });
    this.#expected.delete(ticket);
    if (name === null) throw expected.failure ?? new Cancelled("No file was chosen");
    return name;
  }

  /** Takes the chosen file from the window. */
  async receiveFile(ticket: string, name: string, content: AsyncIterable<Uint8Array>): Promise<string> {
    const expected = this.#expected.get(ticket);
    if (!expected) throw new Error("No file is expected");
    try {
      return await expected.files.add(expected.folder, name, (draft) => writeChunks(draft, content));
    } catch (error) {
      expected.failure = error as Error;
      throw error;
    }
  }
}
