import { spawn } from "node:child_process";
import { extname } from "node:path";

/** Hands a link or a file to the program that this machine uses for it. Fails if there is none. */
export type Opener = (target: string) => Promise<void>;

const COMMANDS: Partial<Record<NodeJS.Platform, [program: string, ...words: string[]]>> = {
  darwin: ["open"],
  win32: ["rundll32", "url.dll,FileProtocolHandler"],
};

/** Kinds of files that can only be shown. Files of any other kind might be run instead. */
const DOCUMENTS = new Set(
  (
    ".pdf .txt .log .csv .rtf .htm .html .xml .json .doc .docx .xls .xlsx .ppt .pptx .odt .ods .odp .eml .msg .zip " +
    ".dwg .dxf .vsd .vsdx .kml .kmz .gpx .sor .cfg " +
    ".jpg .jpeg .png .gif .bmp .tif .tiff .webp .heic .heif .svg .mp3 .wav .m4a .mp4 .mpg .mpeg .mpe .mov .avi .webm .3gp"
  ).split(" "),
);

/** Links that show something or begin a conversation. Any other link might start an arbitrary program. */
const HARMLESS_LINKS = ["http", "https", "tel", "sms", "geo", "mailto"];

/** Whether a link begins with its kind. In "pump.example:8080", the part before the ":" is a host. */
const HAS_SCHEME = /^\s*[a-z]([a-z\d+-]*:|[a-z\d+.-]*:\/\/)/i;

/** Some openers run until the program that they have started ends. After this many milliseconds, it has started well. */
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

export function isDocument(file: string): boolean {
  return DOCUMENTS.has(extname(file).toLowerCase());
}

/**
 * Checks a link that leads out of the application. It may not start arbitrary programs on this machine, nor attach files to a
 * message. `programs` are the kinds of links that open the customer's own programs.
 */
export function outsideLink(link: string, programs: readonly string[] = []): string {
  const address = HAS_SCHEME.test(link) ? link.trim() : `http://${link.trim()}`;
  const kind = address.slice(0, address.indexOf(":")).toLowerCase();
  const words = new URLSearchParams(address.replace(/^[^?]*/, ""));
  const takesFiles = /^mailto:/i.test(address) && [...words.keys()].some((name) => /attach/i.test(name));
  if (![...HARMLESS_LINKS, ...programs].includes(kind) || takesFiles) throw new Error("Such a link is not opened");
  return address;
}

export function textMessageLink(phone: string, message: string): string {
  return `sms:${fromAbroad(phone).replace(/[^\d+]/g, "")}?body=${encodeURIComponent(message)}`;
}

/** An extension is dialled after a pause. A plain "#" would end the number, as it ends any address. */
export function phoneLink(phone: string): string {
  return `tel:${fromAbroad(phone)
    .replace(/(ext|x)\D*(?=\d)/i, ",")
    .replace(/[^\d+*#,;]/g, "")
    .replaceAll("#", "%23")}`;
}

/**
 * In "+49 (0)431 12" the zero is for callers at home; behind the country's number it reaches nobody. Arabic, Persian and
 * Japanese digits are dialled like others.
 */
function fromAbroad(phone: string): string {
  const digits = phone.normalize("NFKC").replace(/[٠-٩۰-۹]/g, (digit) => String(digit.charCodeAt(0) & 15));
  return digits.replace(/^(\s*(?:\+|00)[\d\s]*)\(0\)/, "$1");
}

export function mailLink(address: string, subject: string, message: string): string {
  const receiver = encodeURIComponent(address).replaceAll("%40", "@"); // some mail programs don't decode it
  return `mailto:${receiver}?subject=${encodeURIComponent(subject)}&body=${encodeURIComponent(message)}`;
}

/**
 * Shows an address, or a position that has none. It is a web page, since few laptops have a program for links that begin with
 * "geo:"; a map application, where there is one, takes this link as well.
 */
export function mapLink(place: Record<string, unknown>): string {
  const { latitude, longitude, street, city, state, zipcode, country } = place;
  const address = [street, city, state, zipcode, country].filter(Boolean).join(", ");
  const query = address || `${Number(latitude)},${Number(longitude)}`;
  return `https://www.google.com/maps/search/?${new URLSearchParams({ api: "1", query })}`;
}
