/** How the scripts that journeys and measurements run in a page find its modules. */
declare const com: {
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
            utils: typeof import("#modules/com.tarvonel.client.offline.sal.model/src/utils");
            nativeservice: typeof import("#modules/com.tarvonel.client.offline.sal.model/src/nativeservice");
          };
        };
      };
    };
  };
};
