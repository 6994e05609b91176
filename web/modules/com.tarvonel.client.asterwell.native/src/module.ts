/**
 * How the explorer's commands reach the container: through the application if the explorer runs in its window on a laptop, and
 * otherwise as on any other page.
 */
import { KLOR } from "#lib/utils";
import { host } from "#modules/com.tarvonel.client.asterwell.offline.model/src/host";
import { Module } from "#modules/com.tarvonel.client.native.laptop/src/module";

const application = host()?.KLOR;
if (application?.getClient().isLaptop()) {
  const client = application.Package("com.tarvonel.client.nativeservice")["Client"];
  KLOR.Package("com.tarvonel.client.nativeservice")["Client"] = client;
}

export { Module };
