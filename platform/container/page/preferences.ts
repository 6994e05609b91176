import type { FromPage } from "#container/page/wire";

declare global {
  /** What the technician's pages last had in their local storage. The container sets it before any script of the page runs. */
  var keptPreferences: { technician: string; items: Record<string, string> };
}

/** What the container itself keeps in the local storage. */
const OWN = ["secret", "technician"];

/**
 * Sends the container each change of the local storage, which is lost when the container stops. At the next start, the
 * container gives back what the technician's pages had there.
 */
export function keepPreferences(send: (header: FromPage, text: string) => void): void {
  const { setItem, removeItem } = Storage.prototype;
  Storage.prototype.clear = function () {
    for (const name of namesIn(this)) this.removeItem(name);
  };
  if (localStorage.getItem("technician") !== keptPreferences.technician) {
    localStorage.clear();
    for (const [name, value] of Object.entries(keptPreferences.items)) localStorage.setItem(name, value);
    localStorage.setItem("technician", keptPreferences.technician);
  }

  let told = "";
  const tell = (storage: Storage) => {
    if (storage !== localStorage) return;
    const items = JSON.stringify(Object.fromEntries(namesIn(storage).map((name) => [name, storage.getItem(name)])));
    if (items !== told) send({ kind: "preferences" }, items);
    told = items;
  };
  Storage.prototype.setItem = function (name, value) {
    setItem.call(this, name, value);
    tell(this);
  };
  Storage.prototype.removeItem = function (name) {
    removeItem.call(this, name);
    tell(this);
  };
}

function namesIn(storage: Storage): string[] {
  return Object.keys(storage).filter((name) => !OWN.includes(name));
}
