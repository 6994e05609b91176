import { BaseObject, type Event, ModuleActivator } from "#lib/api";
import { type CreateHelper, KLOR } from "#lib/utils";
import { create, isKnown } from "#toolkit/toolkit";

/** The languages that the toolkit speaks beside English. */
const LANGUAGES = ["zh_CN", "zh_TW", "de", "nl_NL", "pt_BR", "fr", "ja", "es", "it", "ko"];

class Module extends ModuleActivator {
  static instance: Module;

  constructor() {
    super();
    Module.instance = this;
    KLOR.getClient().bind("GLOBAL.HANDLE_USER_INFO", this.#speakTheirLanguage, this);
  }

  override beforeInitialize(): void {
    KLOR.registerCreateHelper(new UIElementsCreationHelper());
  }

  #speakTheirLanguage({ data }: Event<{ Language?: string } | undefined>): void {
    const language = data?.Language;
    if (!language || !LANGUAGES.includes(language)) return;
    KLOR.requireScript(`toolkit-lang-${language}.js`, undefined, undefined, undefined, {
      prefix: this._module!.getResourceUrl("lang/"),
      ignoreLoadVersion: true,
    });
  }
}

/** Lets `KLOR.create` make widgets, by class name or by type name. */
class UIElementsCreationHelper extends BaseObject implements CreateHelper {
  canCreate(name: string): boolean {
    return isKnown(name);
  }

  doCreate(name: string, settings?: object): object {
    return create(name, settings);
  }
}

const impl = KLOR.Package("com.tarvonel.client.ui.modernloader.impl");
impl.Class("Module", Module);
impl.Class("UIElementsCreationHelper", UIElementsCreationHelper);
