/*
 * Holds the preference key under which Runtime looks up the theme.
 */
import { KLOR } from "#lib/utils";

export class Constants {
  static readonly PREF_KEY_THEME = "CURRENT-THEME";
}

KLOR.Package("com.tarvonel.client.runtime.constants").Class("Constants", Constants);
