import { Facade } from "../nativeservice.ts";

const NO_APPLICATION =
  "The application does not exist. Please contact your system administrator to update the application path or install the necessary software.";

/**
 * Opens an address outside of the application, which may start another program. Fails with a text for the technician.
 */
export async function openLink(link: string): Promise<void> {
  try {
    await Facade.createBrowserRequest().execute({ link });
  } catch {
    throw new Error(NO_APPLICATION);
  }
}
