export * from "#modules/com.tarvonel.client.dpxdelivery/src/screens/transaction-view";
