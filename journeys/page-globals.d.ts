/** How scripts of the page find the data layer, and the pages of transactions. */
declare const com: {
  tarvonel: {
    client: {
      dpxdelivery: { engine: typeof import("#modules/com.tarvonel.client.dpxdelivery/src/engine") };
      lib: { api: typeof import("#lib/api") };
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
