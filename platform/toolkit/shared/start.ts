import { BaseObject, type Event, type ModuleActivator } from "#lib/api";
import { type CreateHelper, KLOR } from "#lib/utils";
import { create, isKnown } from "../core/registry.ts";

/** The languages in which the toolkit has texts, besides English. */
const LANGUAGES = ["zh_CN", "zh_TW", "de", "nl_NL", "pt_BR", "fr", "ja", "es", "it", "ko"];

/**
 * Loads the toolkit's texts in the language of the person who signs in. They are in the module's resources. Also tells the
 * browser the language, for reading the page aloud and for hyphenation.
 */
export function followLanguage(module: ModuleActivator): void {
  KLOR.getClient().bind("GLOBAL.HANDLE_USER_INFO", ({ data }: Event<{ Language?: string } | undefined>) => {
    const language = data?.Language?.replace("-", "_"); // orgs write "de" or "nl_NL", devices "de-DE"
    if (!language) return;
    document.documentElement.lang = language.replace("_", "-");
    const spoken = LANGUAGES.find((known) => known === language || known === language.split("_")[0]);
    if (!spoken) return;
    KLOR.requireScript(`toolkit-lang-${spoken}.js`, undefined, undefined, undefined, {
      prefix: module.getResourceUrl("lang/"),
      ignoreLoadVersion: true,
    });
  });
}

/** Lets `KLOR.create` create widgets, by class name or by type name. */
export class UIElementsCreationHelper extends BaseObject implements CreateHelper {
  canCreate(name: string): boolean {
    return isKnown(name);
  }

  doCreate(name: string, settings?: object): object {
    return create(name, settings);
  }
}
