import { Facade } from "../nativeservice.ts";

const NO_APPLICATION =
  "The application does not exist. Please contact your system administrator to update the application path or install the necessary software.";

/** Opens an address outside of the application, or a program by it. Fails with what the technician is to read. */
export async function openLink(link: string): Promise<void> {
  try {
    await Facade.createBrowserRequest().execute({ link });
  } catch {
    throw new Error(NO_APPLICATION);
  }
}
