import { spawn } from "node:child_process";
import { extname } from "node:path";

/** Hands a link or a file to the program that this machine prefers for it. Fails when there is none. */
export type Opener = (target: string) => Promise<void>;

const COMMANDS: Partial<Record<NodeJS.Platform, [program: string, ...words: string[]]>> = {
  darwin: ["open"],
  win32: ["rundll32", "url.dll,FileProtocolHandler"],
};

/** Kinds of file that a machine would run instead of showing them. */
const PROGRAMS = new Set(
  ".app .bat .cmd .com .command .desktop .exe .hta .jar .js .jse .lnk .msi .pif .ps1 .reg .scr .sh .vbe .vbs .wsf".split(
    " ",
  ),
);

/** Some openers stay until the program that they started ends; after this time all is well. */
const SETTLED_AFTER = 1000;

export const openWithSystem: Opener = (target) =>
  new Promise((resolve, reject) => {
    const [program, ...words] = COMMANDS[process.platform] ?? ["xdg-open"];
    const opener = spawn(program, [...words, target], { stdio: "ignore", detached: true });
    opener.once("error", () => reject(new Error("This machine has no program to open it with")));
    opener.once("exit", (code) => (code === 0 ? resolve() : reject(new Error("No program could open it"))));
    setTimeout(resolve, SETTLED_AFTER).unref();
    opener.unref();
  });

/** An attachment is there to be read: it never starts anything. */
export function isProgram(file: string): boolean {
  return PROGRAMS.has(extname(file).toLowerCase());
}

/** A link that the technician follows out of the application; never one into the files of this machine. */
export function outsideLink(link: string): string {
  const address = link.includes(":") ? link.trim() : `http://${link}`;
  const [, scheme] = /^([a-z][a-z\d+.-]*):/i.exec(address) ?? [];
  if (!scheme || /^(file|javascript|data|vbscript)$/i.test(scheme)) throw new Error("Such a link is not opened");
  return address;
}

export function textMessageLink(phone: string, message: string): string {
  return `sms:${encodeURIComponent(phone)}?body=${encodeURIComponent(message)}`;
}

export function phoneLink(phone: string): string {
  return `tel:${phone.replace(/[^\d+*#,;]/g, "")}`;
}

export function mailLink(address: string, subject: string, message: string): string {
  return `mailto:${encodeURIComponent(address)}?subject=${encodeURIComponent(subject)}&body=${encodeURIComponent(message)}`;
}

/** Shows the position when there is one, else where the address is. */
export function mapLink(place: Record<string, unknown>): string {
  const { latitude, longitude, street, city, state, zipcode, country } = place;
  const position = Number(latitude) || Number(longitude) ? `${Number(latitude)},${Number(longitude)}` : "0,0";
  const address = [street, city, state, zipcode, country].filter(Boolean).join(", ");
  return `geo:${position}?q=${encodeURIComponent(address || position)}`;
}
