export * from "#modules/com.tarvonel.client.offline.sal.model/src/sqlschema";
