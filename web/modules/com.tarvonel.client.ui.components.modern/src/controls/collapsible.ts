/*
 * Lets a title bar fold the component it is bound to. The state is kept in that component's
 * `collapsed`; the bar turns it into one of two classes on the component and into `ariaExpanded`
 * on itself, and leaves the hiding to the styles. Taps and keys go through
 * `setCollapsedState(true)`, which first flips the state and then shows it. A collapsible grid
 * creates such a bar for itself and passes itself as `boundComp`.
 */
import { KLOR } from "#lib/utils";
import {
  type Accessors,
  type Component,
  type Defaults,
  define,
  type GridOptions,
  offerAsOptions,
  TitleBar,
  type TitleBarOptions,
} from "#toolkit/toolkit";
import { KLORGrid } from "./grid.ts";

declare module "#lib/utils" {
  interface Classes {
    "klor.collapsiblegrid": typeof CollapsibleGrid;
    "klor.collapsibletitlebar": typeof CollapsibleTitleBar;
  }
}

/** A component that a title bar can fold. Its owner may store `collapsed` and restore it the next time. */
export type Collapsible = Component & { collapsible?: boolean; collapsed?: boolean };

export interface CollapsibleTitleBarOptions extends TitleBarOptions {
  boundComp?: Collapsible;
  boundComponentStateExpandedCls?: string;
  boundComponentStateCollapsedCls?: string;
}

/** A title bar that folds and unfolds the component below it. */
export interface CollapsibleTitleBar
  extends Accessors<Pick<CollapsibleTitleBarOptions, "boundComp">>,
    Accessors<Required<Omit<CollapsibleTitleBarOptions, "boundComp" | keyof TitleBarOptions>>> {}
export class CollapsibleTitleBar extends TitleBar<CollapsibleTitleBarOptions> {
  static override readonly options: Defaults<CollapsibleTitleBar> = {
    ...TitleBar.options,
    cls: "klor-collapsible-title-bar",
    titleAlign: "left",
    boundComp: undefined,
    boundComponentStateExpandedCls: "comp-state-expanded",
    boundComponentStateCollapsedCls: "comp-state-collapsed",
  };

  override initialize(): void {
    super.initialize();
    const folded = this.getBoundComp();
    if (!folded) {
      const logger = KLOR.getLoggingService().getLogger("WIDGETS");
      logger.error("boundComp is not specified so could not apply collapsible functionality.");
      return;
    }
    // The bar of a component that can't be folded stays a plain title, without role, tab stop,
    // listeners or state class.
    if (!folded.collapsible) return;
    // The signal ties both listeners to the lifetime of the bar, so nobody has to remove them.
    const { element, __lifetime: signal } = this;
    element.role = "button";
    element.tabIndex = 0;
    element.addEventListener("click", () => this.setCollapsedState(true), { signal });
    element.addEventListener(
      "keydown",
      (event) => event.target === element && ["Enter", " "].includes(event.key) && this.setCollapsedState(true),
      { signal },
    );
    // Shows the state that the component starts with, perhaps one restored by its owner, without
    // flipping it.
    this.setCollapsedState();
  }

  /** Shows whether the component is folded, after a tap has changed that. */
  setCollapsedState(isTap = false): void {
    const folded = this.getBoundComp();
    if (!folded) return;
    // A missing `collapsed` counts as unfolded, so the first tap makes it true.
    if (isTap) folded.collapsed = !folded.collapsed;
    if (folded.collapsed) this.setStateCollapsed();
    else this.setStateExpanded();
    this.element.ariaExpanded = String(!folded.collapsed);
  }

  setStateCollapsed(): void {
    this.getBoundComp()?.addCls(this.getBoundComponentStateCollapsedCls());
    this.getBoundComp()?.removeCls(this.getBoundComponentStateExpandedCls());
  }

  setStateExpanded(): void {
    this.getBoundComp()?.addCls(this.getBoundComponentStateExpandedCls());
    this.getBoundComp()?.removeCls(this.getBoundComponentStateCollapsedCls());
  }
}

export interface CollapsibleGridOptions extends GridOptions {
  collapsible?: boolean;
  collapsed?: boolean;
}

/** A grid that can be folded, so that only its title stays visible. */
export class CollapsibleGrid<
  Options extends CollapsibleGridOptions = CollapsibleGridOptions,
> extends KLORGrid<Options> {
  static override readonly options: Defaults<CollapsibleGrid> = {
    ...KLORGrid.options,
    autoHeight: true,
    cls: "klor-collapsible-grid",
  };

  readonly collapsible: boolean = false;
  collapsed = false;

  /**
   * The bar gets the grid itself and not a copy of its state, so a tap changes `collapsed` on the
   * grid, where an owner can read it.
   */
  protected override __createTitleBar(): TitleBar {
    if (!this.collapsible) return super.__createTitleBar();
    return CollapsibleTitleBar.create({ boundComp: this as Collapsible });
  }
}

// Makes both fields settable when a grid is created, as in `{ collapsible: true, collapsed: true
// }`.
offerAsOptions(CollapsibleGrid, "collapsible", "collapsed");

const impl = "com.tarvonel.client.ui.components.modern.controls.impl";
define(`${impl}.CollapsibleTitleBar`, "klor.collapsibletitlebar", CollapsibleTitleBar);
define(`${impl}.CollapsibleGrid`, "klor.collapsiblegrid", CollapsibleGrid);
