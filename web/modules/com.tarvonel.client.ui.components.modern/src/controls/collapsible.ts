import { KLOR } from "#lib/utils";
import {
  type Component,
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

/** What a title bar can fold. Its owner may keep `collapsed` and give it back the next time. */
export type Collapsible = Component & { collapsible?: boolean; collapsed?: boolean };

export interface CollapsibleTitleBarOptions extends TitleBarOptions {
  boundComp?: Collapsible;
  boundComponentStateExpandedCls?: string;
  boundComponentStateCollapsedCls?: string;
}

/** A title that opens and closes the component it belongs to. */
export class CollapsibleTitleBar extends TitleBar<CollapsibleTitleBarOptions> {
  static override readonly options: CollapsibleTitleBarOptions & Record<string, unknown> = {
    cls: "klor-collapsible-title-bar",
    titleAlign: "left",
  };

  readonly boundComp?: Collapsible;
  readonly boundComponentStateExpandedCls: string = "comp-state-expanded";
  readonly boundComponentStateCollapsedCls: string = "comp-state-collapsed";

  protected override initialize(): void {
    super.initialize();
    if (!this.boundComp) {
      const logger = KLOR.getLoggingService().getLogger("WIDGETS");
      logger.error("boundComp is not specified so could not apply collapsible functionality.");
      return;
    }
    if (!this.boundComp.collapsible) return;
    const { element, lifetime: signal } = this;
    element.role = "button";
    element.tabIndex = 0;
    element.addEventListener("click", () => this.setCollapsedState(true), { signal });
    element.addEventListener(
      "keydown",
      (event) => event.target === element && ["Enter", " "].includes(event.key) && this.setCollapsedState(true),
      { signal },
    );
    this.setCollapsedState();
  }

  /** Shows the state of the component; a tap changes it first. */
  setCollapsedState(isTap = false): void {
    if (!this.boundComp) return;
    if (isTap) this.boundComp.collapsed = !this.boundComp.collapsed;
    if (this.boundComp.collapsed) this.setStateCollapsed();
    else this.setStateExpanded();
    this.element.ariaExpanded = String(!this.boundComp.collapsed);
  }

  setStateCollapsed(): void {
    this.boundComp?.addCls(this.boundComponentStateCollapsedCls);
    this.boundComp?.removeCls(this.boundComponentStateExpandedCls);
  }

  setStateExpanded(): void {
    this.boundComp?.addCls(this.boundComponentStateExpandedCls);
    this.boundComp?.removeCls(this.boundComponentStateCollapsedCls);
  }
}

offerAsOptions(CollapsibleTitleBar, "boundComp", "boundComponentStateExpandedCls", "boundComponentStateCollapsedCls");

export interface CollapsibleGridOptions extends GridOptions {
  collapsible?: boolean;
  collapsed?: boolean;
}

/** A grid that folds up to its title. */
export class CollapsibleGrid<
  Options extends CollapsibleGridOptions = CollapsibleGridOptions,
> extends KLORGrid<Options> {
  static override readonly options: CollapsibleGridOptions & Record<string, unknown> = {
    autoHeight: true,
    cls: "klor-collapsible-grid",
  };

  readonly collapsible: boolean = false;
  collapsed = false;

  protected override createTitleBar(): TitleBar {
    if (!this.collapsible) return super.createTitleBar();
    return CollapsibleTitleBar.create({ boundComp: this as Collapsible });
  }
}

offerAsOptions(CollapsibleGrid, "collapsible", "collapsed");

const impl = "com.tarvonel.client.ui.components.modern.controls.impl";
define(`${impl}.CollapsibleTitleBar`, "klor.collapsibletitlebar", CollapsibleTitleBar);
define(`${impl}.CollapsibleGrid`, "klor.collapsiblegrid", CollapsibleGrid);
