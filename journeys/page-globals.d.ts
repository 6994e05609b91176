/** How scripts of the page find the data layer. */
declare const com: {
  tarvonel: {
    client: {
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
