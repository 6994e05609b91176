/** The texts of recent items stand with those of the searches. */
export { translate } from "#modules/com.tarvonel.client.dpxsearchdelivery/src/screens";
