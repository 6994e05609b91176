/*
 * Defines the shared containers, labels and other plain widgets, mostly as subclasses that set a
 * default `ui` or just give a toolkit class its own type and xtype. The two box panels hold the
 * real logic: they translate `halign` and `valign` into the toolkit's box layout, which knows only
 * a direction, an alignment across it and a packing along it. Registration at the end makes the
 * classes available by xtype.
 */
import {
  type Accessors,
  Component,
  type ComponentOptions,
  Container,
  type ContainerOptions,
  createMask,
  type Defaults,
  Image,
  Label,
  type LabelOptions,
  type Layout,
  type MaskOptions,
  Panel,
  type PanelOptions,
  Spacer,
  Toolbar,
} from "#toolkit/toolkit";
import { shareWidget } from "../vocabulary.ts";

declare module "#lib/utils" {
  interface Classes {
    "klor.container": typeof KLORContainer;
    "klor.panel": typeof KLORPanel;
    "klor.horizontalpanel": typeof KLORHorizPanel;
    "klor.verticalpanel": typeof KLORVertPanel;
    "klor.toolbar": typeof KLORToolbar;
    "klor.loadmask": typeof KLORLoadMask;
    "klor.label": typeof KLORLabel;
    "klor.image": typeof KLORImage;
    "klor.spacer": typeof KLORSpacer;
  }
}

export class KLORContainer<Options extends ContainerOptions = ContainerOptions> extends Container<Options> {}

export class KLORPanel<Options extends PanelOptions = PanelOptions> extends Panel<Options> {}

type Alignment = "start" | "center" | "middle" | "end" | "full";

export interface BoxPanelOptions extends ContainerOptions {
  halign?: Alignment;
  valign?: Alignment;
}

/**
 * Words that the layout names differently across its direction; others, such as "start", pass
 * through unchanged.
 */
const ACROSS: Partial<Record<Alignment, string>> = { middle: "center", full: "stretch" };
/**
 * Along the direction, "full" spreads the components out instead of stretching them.
 */
const ALONG: Partial<Record<Alignment, string>> = { middle: "center", full: "justify" };

/**
 * `across` is at right angles to the direction of the box, `along` follows it. An undefined
 * alignment counts as "start".
 */
function boxLayout(type: "hbox" | "vbox", across: Alignment = "start", along: Alignment = "start"): Layout {
  return { type, align: ACROSS[across] ?? across, pack: ALONG[along] ?? along } as Layout;
}

/** Components side by side. */
export interface KLORHorizPanel<Options extends BoxPanelOptions = BoxPanelOptions>
  extends Accessors<Pick<BoxPanelOptions, "halign" | "valign">> {
  readonly __settings: Options;
}
/**
 * Merges with the interface above, which only declares the types of the accessors for `halign` and
 * `valign` and adds no code.
 */
export class KLORHorizPanel<Options extends BoxPanelOptions = BoxPanelOptions> extends KLORContainer<Options> {
  static override readonly options: Defaults<KLORHorizPanel> = {
    ...KLORContainer.options,
    halign: "start",
    valign: "start",
  };

  /**
   * A row runs sideways, so `valign` goes across and `halign` along: `halign: "full"` with
   * `valign: "center"` gives align "center" and pack "justify". The layout comes last and replaces
   * one in the settings.
   */
  protected override __prepare(settings: Options): Options {
    return { ...super.__prepare(settings), layout: boxLayout("hbox", settings.valign, settings.halign) };
  }
}

/** Components one below the other. */
export interface KLORVertPanel<Options extends BoxPanelOptions = BoxPanelOptions>
  extends Accessors<Pick<BoxPanelOptions, "halign" | "valign">> {
  readonly __settings: Options;
}
export class KLORVertPanel<Options extends BoxPanelOptions = BoxPanelOptions> extends KLORContainer<Options> {
  static override readonly options: Defaults<KLORVertPanel> = {
    ...KLORContainer.options,
    halign: "start",
    valign: "start",
  };

  /**
   * The arguments are swapped against the row, since a column runs downwards: `halign: "full"`
   * with `valign: "middle"` gives align "stretch" and pack "center".
   */
  protected override __prepare(settings: Options): Options {
    return { ...super.__prepare(settings), layout: boxLayout("vbox", settings.halign, settings.valign) };
  }
}

export class KLORToolbar extends Toolbar {
  static override readonly options: Defaults<KLORToolbar> = { ...Toolbar.options, ui: "klor-default" };
}

export interface LoadMaskOptions extends ComponentOptions, MaskOptions {}

/** Shows that something is loading. `setMasked` covers a component with it. */
export class KLORLoadMask extends Component<LoadMaskOptions> {
  /**
   * The mask is the component's own element, not a child of it, so one settings object carries the
   * options of both.
   */
  protected override __createElement(): HTMLElement {
    return createMask(this.__settings);
  }
}

export class KLORLabel<Options extends LabelOptions = LabelOptions> extends Label<Options> {
  static override readonly options: Defaults<KLORLabel> = { ...Label.options, ui: "klor-default" };
}

export class KLORImage extends Image {}

export class KLORSpacer extends Spacer {}

// Each xtype here has to match its key in `Classes` above, or the declared type and the registered
// class drift apart. Settings elsewhere rely on these names: the accordion asks for
// "klor.horizontalpanel" and "klor.label".
shareWidget("controls.impl.KLORContainer", "klor.container", KLORContainer);
shareWidget("controls.impl.KLORPanel", "klor.panel", KLORPanel);
shareWidget("controls.impl.KLORHorizPanel", "klor.horizontalpanel", KLORHorizPanel);
shareWidget("controls.impl.KLORVertPanel", "klor.verticalpanel", KLORVertPanel);
shareWidget("controls.impl.KLORToolbar", "klor.toolbar", KLORToolbar);
shareWidget("controls.impl.KLORLoadMask", "klor.loadmask", KLORLoadMask);
shareWidget("controls.impl.KLORLabel", "klor.label", KLORLabel);
shareWidget("controls.impl.KLORImage", "klor.image", KLORImage);
shareWidget("controls.impl.KLORSpacer", "klor.spacer", KLORSpacer);
