// Lets a page start the framework: the page's own script then calls `__KLOR_LOAD_APPLICATION__`.
import "./pages/load-application.ts";
