/** What the container itself says on a page, and the same in German. It speaks the language of the device. */
const GERMAN = {
  "The application has stopped. Please start it again.":
    "Die Anwendung wurde beendet. Bitte starten Sie sie noch einmal.",
  "The application goes on in another window.": "Die Anwendung läuft in einem anderen Fenster weiter.",
  "You are editing something in another window. If you work here, it is kept until you open it again.":
    "Sie bearbeiten gerade etwas in einem anderen Fenster. Wenn Sie hier arbeiten, wird es aufgehoben, bis Sie es wieder öffnen.",
  "Work here": "Hier arbeiten",
  "Type the code that stands below the bars": "Geben Sie den Code ein, der unter den Strichen steht",
  "Field for the signature": "Feld für die Unterschrift",
  "Choose a file of this device.": "Wählen Sie eine Datei von diesem Gerät.",
  Cancel: "Abbrechen",
};

export function inWords(text: keyof typeof GERMAN): string {
  return navigator.language.startsWith("de") ? GERMAN[text] : text;
}
