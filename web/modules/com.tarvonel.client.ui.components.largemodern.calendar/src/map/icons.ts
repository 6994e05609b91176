import type { Icon } from "./map-service.ts";
import here from "./pictures/here.svg?inline";
import home from "./pictures/home.svg?inline";
import pin from "./pictures/pin.svg?inline";

/** A pin marks a position with its tip, the other icons with their centre. */
export const icons = {
  workOrder: { address: pin, anchor: [22, 58] },
  home: { address: home, anchor: [24, 24] },
  here: { address: here, anchor: [20, 20] },
} satisfies Record<string, Icon>;
