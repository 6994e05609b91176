import type { Outcome } from "#lib/utils";
import type { SqlRow, Statement } from "#modules/com.tarvonel.client.offline.sal.model/src/nativeservice";

/** How the scripts that journeys and measurements run in a page find its modules. */
declare global {
  const com: {
    tarvonel: {
      client: {
        asterwell: { impl: typeof import("#modules/com.tarvonel.client.asterwell.offline.model/src/event-bus") };
        dpxdelivery: { engine: typeof import("#modules/com.tarvonel.client.dpxdelivery/src/engine") };
        dpxsearchdelivery: { engine: typeof import("#modules/com.tarvonel.client.dpxsearchdelivery/src/engine") };
        lib: { api: typeof import("#lib/api") };
        nativeservice: {
          Client: typeof import("#modules/com.tarvonel.client.offline.sal.model/src/nativeservice").AbstractClient;
        };
        offline: {
          sal: {
            model: {
              utils: Omit<typeof import("#modules/com.tarvonel.client.offline.sal.model/src/utils"), "execQuery"> & {
                execQuery<Row extends object = SqlRow>(statement: TextStatement): Outcome<Row[]>;
              };
              nativeservice: typeof import("#modules/com.tarvonel.client.offline.sal.model/src/nativeservice");
            };
          };
        };
      };
    };
  };
}

/** These scripts can't import the tag that writes SQL, so they hand over texts, as offices' modules do. */
interface TextStatement extends Pick<Statement, "queryBinds" | "doRollBack"> {
  query?: string;
  queryArray?: readonly string[];
}
