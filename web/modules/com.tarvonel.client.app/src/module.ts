import { AbstractApplication, ModuleActivator } from "#lib/api";
import { KLOR } from "#lib/utils";

class Module extends ModuleActivator {}

/** Shows only the page's title, and leaves the rest to the page. */
class Application extends AbstractApplication {
  override run(): void {
    KLOR.setWindowTitle(KLOR.getClient().getApplicationTitle());
  }
}

const impl = KLOR.Package("com.tarvonel.client.app.impl");
impl.Class("Module", Module);
impl.Class("Application", Application);
