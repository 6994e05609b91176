/*
 * Collects the signed-in user's data, the org's constants and the switches into one flat answer. A
 * user without a technician record gets an empty address, and without a stock location the
 * UserTrunkDetail member is absent rather than empty.
 */
import { offsetOf } from "#org/crm/zones";
import type { Method } from "#org/service/method";
import { VERSION } from "#org/service/methods/get-klor-version";
import { stockOf, technicianOf } from "#org/service/technician";
import { ORG_ID, PROFILE_ID } from "#org/state";

/** Describes the technician, with everything that screens and steps ask for by name. */
export const getUserInfo: Method = ({ crm, state, token }) => {
  const { user, zone } = crm;
  const home = technicianOf(crm);
  const stock = stockOf(crm);
  return {
    UserId: user.Id,
    UserName: user["Name"],
    UserLogin: user["Username"],
    UserSessionId: token,
    KlorProfileId: state.switches.noProfile ? "" : PROFILE_ID,
    OrgId: ORG_ID,
    KlorVersion: VERSION,
    RemembersLocalIds: !state.switches.forgetsLocalIds,
    Language: user["LanguageLocaleKey"],
    Locale: user["LocaleSidKey"],
    Timezone: zone,
    TimezoneOffset: offsetText(offsetOf(zone, Date.now())),
    Address: home ? `${home["ZAVAZ__Street__c"]}, ${home["ZAVAZ__Zip__c"]} ${home["ZAVAZ__City__c"]}` : "",
    ...(stock && { UserTrunkDetail: { Id: stock.Id, Name: stock["Name"] } }),
  };
};

/** "-07:00" */
function offsetText(milliseconds: number): string {
  // The sign is set aside first, since rounding down a negative number would give an hour too
  // many: -12,600,000 becomes 210 minutes, then 3 and 30, so "-03:30" and not "-04:30".
  const minutes = Math.abs(milliseconds) / 60_000;
  const digits = (value: number) => String(Math.floor(value)).padStart(2, "0");
  return `${milliseconds < 0 ? "-" : "+"}${digits(minutes / 60)}:${digits(minutes % 60)}`;
}
