/** Screens of the phone derive from the same view as those of the tablet, so that both can share what lies between. */
export { View, type ViewSettings } from "#modules/com.tarvonel.client.dpxconsole/src/screens";
