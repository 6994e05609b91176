/** What the container itself says, and the same in German. It speaks the language of the device. */
const GERMAN = {
  // in place of a page
  "This browser stores nothing here. Please allow it cookies and site data, and start again.":
    "Dieser Browser speichert hier nichts. Bitte erlauben Sie ihm Cookies und Websitedaten, und starten Sie neu.",
  "No connection": "Keine Verbindung",
  "You need a connection to sign in. Please try again once the network is restored.":
    "Zum Anmelden brauchen Sie eine Verbindung. Bitte versuchen Sie es noch einmal, sobald das Netz wieder da ist.",
  "The application was updated": "Die Anwendung wurde aktualisiert",
  "Its older state is still running. Nothing is lost: please end it, and start the application again.":
    "Noch läuft ihr älterer Stand. Es ist nichts verloren: Bitte beenden Sie ihn, und starten Sie die Anwendung neu.",
  "The data on this device is damaged": "Die Daten auf diesem Gerät sind beschädigt",
  "What you haven't sent yet is in it.": "Was Sie noch nicht gesendet haben, steckt darin.",
  "If trying again doesn't help, you can put the data aside and begin anew with a first sync, for which you need a connection.":
    "Wenn ein neuer Versuch nicht hilft, können Sie die Daten beiseitelegen und mit einem ersten Sync neu beginnen; dafür brauchen Sie eine Verbindung.",
  "Nothing is deleted: the damaged data stays on this device, in a folder of its own, from which your administrator may save your work.":
    "Es wird nichts gelöscht: Die beschädigten Daten bleiben in einem eigenen Ordner auf diesem Gerät, und Ihr Administrator kann Ihre Arbeit vielleicht daraus retten.",
  "Put aside and begin anew": "Beiseitelegen und neu beginnen",
  "You are not signed in": "Sie sind nicht angemeldet",
  "The server did not finish the sign-in. Please try again.":
    "Der Server hat die Anmeldung nicht abgeschlossen. Bitte versuchen Sie es noch einmal.",
  "{{colleague}} works on this device, and has to sign out or close the application first.":
    "{{colleague}} arbeitet an diesem Gerät und muss sich erst abmelden oder die Anwendung schließen.",
  "Try again": "Noch einmal versuchen",
  // over a page
  "Your remote access has been revoked. Please navigate back to the home screen to logout and re-authenticate.":
    "Ihr Zugang wurde beendet. Bitte kehren Sie zum Startbildschirm zurück, und melden Sie sich ab und wieder an.",
  "The application has stopped. Please start it again.":
    "Die Anwendung wurde beendet. Bitte starten Sie sie noch einmal.",
  "The application is closed.": "Die Anwendung ist geschlossen.",
  "The application goes on in another window.": "Die Anwendung läuft in einem anderen Fenster weiter.",
  "You are editing something in another window. If you work here, it is kept until you open it again.":
    "Sie bearbeiten gerade etwas in einem anderen Fenster. Wenn Sie hier arbeiten, wird es aufgehoben, bis Sie es wieder öffnen.",
  "Work here": "Hier arbeiten",
  "Type the code that stands below the bars": "Geben Sie den Code ein, der unter den Strichen steht",
  "Field for the signature": "Feld für die Unterschrift",
  "Choose a file of this device.": "Wählen Sie eine Datei von diesem Gerät.",
  Cancel: "Abbrechen",
};

/**
 * The English texts are the keys of the table, so the compiler refuses a text that has no German
 * counterpart or is misspelled. Whoever rewords an English sentence has to change the key and each
 * place that uses it together.
 */
export type Words = keyof typeof GERMAN;

/** `language` is what the browser says of itself, such as "de-DE". */
export function inLanguage(language: string, text: Words): string {
  // English needs no table, since the key is the text itself: for "de-DE", "Cancel" becomes
  // "Abbrechen", and for "fr-FR" it stays "Cancel". Placeholders such as {{colleague}} come back
  // unfilled in both languages, so the caller has to put the name in, and a translation has to
  // keep the placeholder exactly as it is.
  return spokenIn(language) === "de" ? GERMAN[text] : text;
}

/**
 * Reduces a language tag to one of the two languages that the texts exist in. A third language
 * would need a table of its own, a wider return type here and another case in `inLanguage`, which
 * treats whatever isn't "de" as English.
 */
export function spokenIn(language: string): "de" | "en" {
  // Only the beginning counts, so regional forms need no entries: "de", "de-AT" and "de-CH" give
  // "de", while "en-US", "fr-FR" and an empty text give "en". The comparison respects case and
  // expects the language in small letters, as browsers report it.
  return language.startsWith("de") ? "de" : "en";
}
