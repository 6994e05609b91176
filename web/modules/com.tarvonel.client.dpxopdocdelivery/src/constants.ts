/** The names of a document's parts, its properties, and the attributes of described fields. */
import { BaseObject } from "#lib/api";
import { KLOR } from "#lib/utils";

export class Constants extends BaseObject {
  static readonly FINALIZE = "Finalize";
  /**
   * The screens write this id, and that of the document page below, as literals in their
   * selectors. A new value here alone would leave them looking for the old one.
   */
  static readonly FINALIZE_DIV = "finalize_div";
  static readonly DRAFT = "Generate Draft";
  static readonly DRAFT_DIV = "draft_div";
  static readonly DOCUMENT_PAGE = "document_page";
  static readonly DOCUMENT_SPINNER = "document_spinner";

  static readonly TODAY = "Today";
  static readonly TOMORROW = "Tomorrow";
  static readonly YESTERDAY = "Yesterday";
  static readonly NOW = "Now";
  static readonly USERNAME = "UserName";
  static readonly ADDRESS = "Address";
  static readonly LOCALE = "Locale";
  static readonly IMAGENAMEID = "ImageNameId";

  /**
   * Four of these names exist twice: RLN2, ROBJ2, RFN2 and RTYP2 repeat RLN, ROBJ, RFN and RTYP
   * for a second relation. OBJ, FN and TYP have no such counterpart, so the two sets must be kept
   * in step by hand.
   */
  static readonly OBJ_NAME = "OBJ";
  static readonly FLD_NAME = "FN";
  static readonly FLD_TYP = "TYP";
  static readonly RLN_NAME = "RLN";
  static readonly REF_OBJ_NAME = "ROBJ";
  static readonly REF_FLD_NAME = "RFN";
  static readonly REF_FLD_TYP = "RTYP";
  static readonly RLN_NAME_2 = "RLN2";
  static readonly REF_OBJ_NAME_2 = "ROBJ2";
  static readonly REF_FLD_NAME_2 = "RFN2";
  static readonly REF_FLD_TYP_2 = "RTYP2";

  static readonly TYPE_HEADER = "Header_Object";
  static readonly TYPE_DETAIL = "Detail_Object";
}

KLOR.Package("com.tarvonel.client.dpxopdocdelivery.constants").Class("Constants", Constants);
