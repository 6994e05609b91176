import { Component, type Container, type ContainerOptions, define, type Item } from "#toolkit/toolkit";
import { KLORContainer } from "#toolkit/touch/controls/panels";

declare module "#lib/utils" {
  interface Classes {
    "klor.navcontainer": typeof KLORNavContainer;
  }
}

export interface NavContainerOptions extends ContainerOptions {
  contentScrollable?: ContainerOptions["scrollable"];
  /** The shares of the links and of the sections. */
  flexLeft?: number;
  flexRight?: number;
}

type Section = Item & { title?: string; spacer?: boolean; getTitle?(): string | undefined };

/** Between two scrolls, in milliseconds. Busy devices begin to scroll late, and jerk. */
const PAUSE = 1000;

/** Long content in sections, with a link to each beside it. */
export class KLORNavContainer extends KLORContainer<NavContainerOptions> {
  static override readonly options: NavContainerOptions & Record<string, unknown> = {
    layout: "hbox",
    width: "100%",
    height: "100%",
  };

  readonly #links: Container;
  readonly #content: Container;
  readonly #sectionOf = new Map<Component, number>();
  /** The link that was tapped last stays marked until the content is scrolled again. */
  #isChosen = false;
  #lastScroll = 0;
  #marking?: number;

  constructor(settings: NavContainerOptions) {
    super(settings);
    const { contentScrollable = "vertical", flexLeft = 1, flexRight = 4 } = settings;
    const layout = "vbox" as const;
    this.#links = KLORContainer.create({ layout, scrollable: "vertical", flex: flexLeft, cls: "klor-nav-links" });
    this.#content = KLORContainer.create({
      layout,
      scrollable: contentScrollable,
      flex: flexRight,
      cls: "klor-nav-sections",
    });
  }

  protected override prepare(settings: NavContainerOptions): NavContainerOptions {
    const { contentScrollable: _, flexLeft: _left, flexRight: _right, items: _items, ...others } = settings;
    return { ...others, items: [this.#links, this.#content] };
  }

  protected override initialize(): void {
    super.initialize();
    this.addPanels([this.settings.items ?? []].flat());
    const { innerElement } = this.#content;
    const options = { passive: true, signal: this.lifetime };
    for (const event of ["pointerdown", "wheel", "keydown"]) {
      innerElement.addEventListener(event, () => (this.#isChosen = false), options);
    }
    innerElement.addEventListener("scroll", () => this.#followScroll(), options);
    window.addEventListener("resize", () => this.#followTurn(), options);
    this.on("painted", this.#markSection, this, { own: true });
    this.lifetime.addEventListener("abort", () => cancelAnimationFrame(this.#marking!));
  }

  /** Sections may come one after another, and each would have the page measured again. */
  #markSoon(): void {
    this.#marking ??= requestAnimationFrame(() => {
      this.#marking = undefined;
      this.#markSection();
    });
  }

  /** What scrolls now is the tablet that was turned, and not the technician. */
  #followTurn(): void {
    this.#lastScroll = performance.now();
    this.#markSoon();
  }

  /** After a pause it is no longer the tap on a link that scrolls. */
  #followScroll(): void {
    const now = performance.now();
    if (now - this.#lastScroll > PAUSE) this.#isChosen = false;
    this.#lastScroll = now;
    this.#markSection();
  }

  /** Where the technician reads moves down the frame with the way through the content, so that each section has its turn. */
  #markSection(): void {
    if (this.#isChosen) return;
    const { scrollTop, scrollHeight, clientHeight } = this.#content.innerElement;
    const line = clientHeight * (scrollTop / Math.max(scrollHeight - clientHeight, 1));
    const frame = this.#content.element.getBoundingClientRect().y;
    const reached = this.#content
      .getInnerItems()
      .findLastIndex((section) => section.element.getBoundingClientRect().y - frame <= line);
    const links = this.#links.getInnerItems().filter((link) => this.#sectionOf.has(link));
    this.#mark(links.findLast((link) => this.#sectionOf.get(link)! <= reached) ?? links[0]);
  }

  #mark(current?: Component): void {
    if (!current || current.element.ariaCurrent) return;
    for (const link of this.#links.getInnerItems()) link.element.ariaCurrent = link === current ? "true" : null;
    current.element.scrollIntoView({ block: "nearest", inline: "nearest" });
  }

  /** The links, in order. */
  getHeaderPanel(): Container {
    return this.#links;
  }

  /** The sections, in order. What is docked here stands beside the links. */
  getContentPanel(): Container {
    return this.#content;
  }

  addPanel(section: Item): void {
    this.insertPanel(this.#content.getInnerItems().length, section);
  }

  addPanels(sections: Item[]): void {
    for (const section of sections) this.addPanel(section);
  }

  insertPanel(position: number, section: Item): void {
    const links = this.#links.getInnerItems();
    const following = links.findIndex((link) => this.#sectionOf.get(link)! >= position);
    for (const link of links.slice(following < 0 ? links.length : following)) {
      this.#sectionOf.set(link, this.#sectionOf.get(link)! + 1);
    }
    const added = this.#content.insert(position, section);
    const settings = linkTo(section as Section, added);
    this.#markSoon();
    if (settings) {
      const link = this.#links.insert(following < 0 ? links.length : following, settings);
      this.#sectionOf.set(link, position);
      link.on("tap", () => {
        this.#isChosen = true;
        this.#lastScroll = performance.now();
        this.#mark(link);
        this.scrollToItem(this.#content.getAt(this.#sectionOf.get(link)!)!);
      });
      added.on("titlechange", (_section, title: string) => link.setHtml(title));
    }
  }

  scrollToItem(section: Component): void {
    const [target, first] = [section, this.#content.getAt(0)!].map(({ element }) => element.getBoundingClientRect());
    this.#content.getScrollable()?.scrollTo(target!.x - first!.x, target!.y - first!.y, true);
  }
}

/** A button for a section with a title, a gap for a spacer, nothing for others. */
function linkTo(section: Section, added: Section): Item | undefined {
  const mayGetTitle = section instanceof Component && "getTitle" in section && !section.spacer;
  // some sections write their own title as soon as they are there
  const title = added.getTitle?.() || section.title || (mayGetTitle ? "" : undefined);
  if (title !== undefined) return { xtype: "klor.button", text: title, cls: "klor-nav-link" };
  return section.spacer ? { xtype: "klor.label", cls: "klor-nav-gap" } : undefined;
}

define("com.tarvonel.client.ui.components.modern.navigation.KLORNavContainer", "klor.navcontainer", KLORNavContainer);
