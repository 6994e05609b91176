/** Empty base classes for screens that are composed of views. */
import { BaseObject, EventDispatcher } from "#lib/api";
import { KLOR } from "#lib/utils";

class ViewComposite extends EventDispatcher {}
class ViewContainer extends ViewComposite {}
class ViewPlan extends ViewContainer {}
class ViewModel extends EventDispatcher {}
class ViewModelNode extends EventDispatcher {}
/**
 * Derives straight from `BaseObject`, unlike the other five classes.
 */
class ViewEngine extends BaseObject {}

const components = KLOR.Package("com.tarvonel.client.dpxconsole.ui.components.api");
// The shorthand keys make each class's identifier its registered name as well, so renaming a class
// here also changes the name under which the package knows it.
for (const [name, Class] of Object.entries({
  ViewComposite,
  ViewContainer,
  ViewPlan,
  ViewModel,
  ViewModelNode,
  ViewEngine,
})) {
  components.Class(name, Class);
}
