/*
 * Defines the shared buttons as thin layers over the toolkit's `Button` and `ButtonSet`, which
 * differ mostly in their default `ui`. The icon button does more: it turns `iconName` and
 * `transparent` into the `iconCls` and `cls` that the base understands. Each class is registered
 * at the end under the xtype that settings use to name it.
 */
import { Button, type ButtonOptions, ButtonSet, type Defaults } from "#toolkit/toolkit";
import { shareWidget } from "../vocabulary.ts";

declare module "#lib/utils" {
  interface Classes {
    "klor.fixedbutton": typeof FixedButton;
    "klor.button": typeof KLORButton;
    "klor.tabbutton": typeof KLORTabButton;
    "klor.iconbutton": typeof KLORIconButton;
    "klor.buttonset": typeof KLORButtonSet;
  }
}

export class FixedButton<Options extends ButtonOptions = ButtonOptions> extends Button<Options> {}

export class KLORButton<Options extends ButtonOptions = ButtonOptions> extends FixedButton<Options> {
  static override readonly options: Defaults<KLORButton> = {
    ...FixedButton.options,
    ui: "klor-default",
    tapMask: false,
  };
}

export interface TabButtonOptions extends ButtonOptions {
  /** The set that the button belongs to. */
  tabBar?: ButtonSet;
}

export class KLORTabButton extends KLORButton<TabButtonOptions> {
  /**
   * Makes this the only button in the list given to its set. Does nothing without a `tabBar`.
   */
  activate(): void {
    this.__settings.tabBar?.setPressedButtons([this]);
  }
}

export interface IconButtonOptions extends ButtonOptions {
  iconName?: string;
  /** Shows only the icon, without a frame. */
  transparent?: boolean;
}

/** A button with only an icon. Give it an `ariaLabel` for people who can't see it. */
export class KLORIconButton<Options extends IconButtonOptions = IconButtonOptions> extends KLORButton<Options> {
  static override readonly options: Defaults<KLORIconButton> = { ...KLORButton.options, ui: "klor-icon" };
  /** The icon of a derived class. */
  protected static readonly iconName: string | undefined = undefined;
  /**
   * Once a derived class sets this to true, a `transparent: false` in the settings can't turn it
   * off.
   */
  protected static readonly transparent: boolean = false;

  protected override __prepare(settings: Options): Options {
    // Read through the constructor, so that a derived class supplies its own icon and
    // transparency.
    const own = this.constructor as typeof KLORIconButton;
    // The class's icon stands in only for an undefined `iconName`, and it wins over `iconCls`: a
    // class with "menu" ignores a given `iconCls`.
    const { iconName = own.iconName, iconCls, cls = [], transparent, ...others } = super.__prepare(settings);
    // Accepts one class or a list. `flat` makes a new array, so the push below leaves the caller's
    // list alone.
    const classes = [cls].flat();
    if (transparent || own.transparent) classes.push("transparent-button");
    return { ...others, iconCls: iconName ?? iconCls, cls: classes } as unknown as Options;
  }

  setIconName(name: string): void {
    this.setIconCls(name);
  }
}

export class KLORButtonSet extends ButtonSet {
  static override readonly options: Defaults<KLORButtonSet> = { ...ButtonSet.options, ui: "klor-default" };
}

shareWidget("controls.fixedbutton.FixedButton", "klor.fixedbutton", FixedButton);
shareWidget("controls.impl.KLORButton", "klor.button", KLORButton);
shareWidget("controls.impl.KLORTabButton", "klor.tabbutton", KLORTabButton);
shareWidget("controls.impl.KLORIconButton", "klor.iconbutton", KLORIconButton);
shareWidget("controls.impl.KLORButtonSet", "klor.buttonset", KLORButtonSet);
