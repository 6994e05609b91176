/** Formats numbers in the technician's language: package "com.tarvonel.client.dpxopdocdelivery.utils". */
import { BaseObject } from "#lib/api";
import { KLOR } from "#lib/utils";
import { fixed, numberOf } from "./expressions/values.ts";

interface Separators {
  decimal: string;
  thousands: string;
}

const ENGLISH: Separators = { decimal: ".", thousands: "," };

const LOCALES: [Separators, string][] = [
  [
    ENGLISH,
    "en_US en_GB en_AU en_NZ es_CR es_DO es_GT es_HN es_MX es_PA es_PR es_SVUS ja ja_JP zh zh_CN zh_SG zh_TW zh_HK zh_MO ko ko_KR",
  ],
  [
    { decimal: ",", thousands: "." },
    "fr_BE pt_BR pt_AO pt_PT pt es es_AR es_BO es_CL es_CO es_EC es_ES es_PE es_PY es_UY es_VE de de_AT de_DE de_LU it it_IT nl nl_BE nl_NL nl_SR",
  ],
  // a no-break space: otherwise a line could end after the "1" of "1 234,50", and a customer would sign for that
  [{ decimal: ",", thousands: "\u00a0" }, "fr fr_CA fr_FR fr_LU fr_MC"],
  [{ decimal: ".", thousands: "'" }, "fr_CH de_CH it_CH"],
];

export class DPXOPDOCUtils extends BaseObject {
  static readonly localeInfo = new Map(
    LOCALES.flatMap(([separators, codes]) => codes.split(" ").map((code) => [code, separators] as const)),
  );

  /** "1.234,50" for a German technician. Without a scale the number keeps its own decimals. */
  static localeFormat(locale: string, value: number, scale?: unknown): string {
    const { decimal, thousands } = DPXOPDOCUtils.localeInfo.get(locale) ?? ENGLISH;
    const digits = Number.isNaN(numberOf(scale)) ? String(value) : fixed(value, scale);
    const [whole = "", fraction] = digits.split(".");
    const grouped = whole.replace(/\d(?=(?:\d{3})+$)/g, (digit) => digit + thousands);
    return fraction ? grouped + decimal + fraction : grouped;
  }
}

KLOR.Package("com.tarvonel.client.dpxopdocdelivery.utils").Class("DPXOPDOCUtils", DPXOPDOCUtils);
