import { KLOR } from "#lib/utils";
import { type DeviceInfo, Facade } from "#modules/com.tarvonel.client.offline.sal.model/src/nativeservice";

/** Asks which device the application is running on, and stores the answer in the application parameters. */
export async function readDeviceInformation(): Promise<void> {
  const ask = () => Facade.createDeviceInfoRequest().execute();
  try {
    // asked again after a failure: otherwise a laptop would work as a phone all day
    const { data } = await ask().then(undefined, ask);
    const client = KLOR.getClient();
    client.addApplicationParameter("device-info", data ?? {});
    if (!data?.["client-type"]) return;
    client.addApplicationParameter("client-type", data["client-type"]);
    client.addApplicationParameter("client-uuid", idOf(data));
  } catch (error) {
    KLOR.getLoggingService().getLogger("CONSOLE").warning(`The device says nothing of itself: ${error}`);
  }
}

function idOf({ "client-type": type, details }: DeviceInfo): string | undefined {
  if (type.toLowerCase() !== "laptop") return typeof details === "object" ? details.uuid : undefined;
  const entries = KLOR.toObject<{ Key: string; Value: string }[]>(details);
  return Array.isArray(entries) ? entries.find(({ Key }) => Key === "BiosSerialNumber")?.Value : undefined;
}

/** Opens links to other sites in the device's own browser, since the application has only one window. */
export function openLinksOutside(): void {
  if (KLOR.getClient().isLaptop()) return;
  document.addEventListener("click", (event) => {
    const link = (event.target as Element).closest<HTMLAnchorElement>('a[href^="http"]');
    if (!link) return;
    event.preventDefault();
    void Facade.createBrowserRequest().execute({ link: link.href });
  });
}
