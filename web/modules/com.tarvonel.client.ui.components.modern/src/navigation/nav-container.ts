import { KLORContainer } from "#toolkit/shared/controls/panels";
import {
  beginningOf,
  Component,
  type Container,
  type ContainerOptions,
  type Defaults,
  define,
  type Item,
  joinTabStops,
  measureSoon,
  stopTabAt,
} from "#toolkit/toolkit";

declare module "#lib/utils" {
  interface Classes {
    "klor.navcontainer": typeof KLORNavContainer;
  }
}

export interface NavContainerOptions extends ContainerOptions {
  contentScrollable?: ContainerOptions["scrollable"];
  /** The links' share of the width, and that of the sections. */
  flexLeft?: number;
  flexRight?: number;
}

type Section = Item & { title?: string; spacer?: boolean; getTitle?(): string | undefined };

/**
 * Milliseconds. Scroll events with a longer pause between them belong to different scrolls. It is long, since busy devices
 * start to scroll late, and in jerks.
 */
const PAUSE = 1000;

/**
 * How far below the upper edge people read, in pixels. This is less than the height of the lowest section, so that the first
 * one is marked, too.
 */
const READING = 48;

/** Long content in sections, with a link to each beside it. */
export class KLORNavContainer extends KLORContainer<NavContainerOptions> {
  static override readonly options: Defaults<KLORNavContainer> = {
    ...KLORContainer.options,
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

  constructor(settings: NavContainerOptions) {
    super(settings);
    const { contentScrollable = "vertical", flexLeft = 1, flexRight = 4 } = this.__settings;
    const layout = "vbox" as const;
    this.#links = KLORContainer.create({ layout, scrollable: "vertical", flex: flexLeft, cls: "klor-nav-links" });
    this.#content = KLORContainer.create({
      layout,
      scrollable: contentScrollable,
      flex: flexRight,
      cls: "klor-nav-sections",
    });
  }

  protected override __prepare(settings: NavContainerOptions): NavContainerOptions {
    const { contentScrollable: _, flexLeft: _left, flexRight: _right, items: _items, ...others } = settings;
    return { ...others, items: [this.#links, this.#content] };
  }

  override initialize(): void {
    super.initialize();
    this.addPanels([this.__settings.items ?? []].flat());
    joinTabStops(this.#links.innerElement, this.__lifetime);
    this.#links.innerElement.tabIndex = -1; // the links are made together with the sections
    const { innerElement } = this.#content;
    const options = { passive: true, signal: this.__lifetime };
    for (const event of ["pointerdown", "wheel", "keydown"]) {
      innerElement.addEventListener(event, () => (this.#isChosen = false), options);
    }
    innerElement.addEventListener("scroll", () => this.#followScroll(), options);
    window.addEventListener("resize", () => this.#followTurn(), options);
    this.on("painted", this.#markSection, this, { own: true });
  }

  #markSoon(): void {
    measureSoon(this, () => {
      const link = this.#currentLink();
      return () => this.#mark(link);
    });
  }

  #markSection(): void {
    this.#mark(this.#currentLink());
  }

  /** Notes that the page scrolls because the tablet was turned, and not because of the technician. */
  #followTurn(): void {
    this.#lastScroll = performance.now();
    this.#markSoon();
  }

  /** Follows a scroll. After a pause, it no longer belongs to the tap on a link. */
  #followScroll(): void {
    const now = performance.now();
    if (now - this.#lastScroll > PAUSE) this.#isChosen = false;
    this.#lastScroll = now;
    this.#markSection();
  }

  /**
   * Finds the section that is being read, near the upper edge. The last sections can't rise that far, so on the last screenful
   * this place moves down to the lower edge, and each of them is marked in turn.
   */
  #currentLink(): Component | undefined {
    if (this.#isChosen || this.isDestroyed) return undefined;
    const { innerElement } = this.#content;
    const { scrollTop, scrollHeight, clientHeight } = innerElement;
    const way = scrollHeight - clientHeight;
    const lastWay = Math.min(way, clientHeight);
    const rest = way - scrollTop;
    const share = rest < lastWay ? 1 - rest / lastWay : 0;
    const line = READING + share * (clientHeight - READING);
    const frame = innerElement.getBoundingClientRect().y;
    const reached = this.#content
      .getInnerItems()
      .findLastIndex((section) => section.element.getBoundingClientRect().y - frame <= line);
    const links = this.#links.getInnerItems().filter((link) => this.#sectionOf.has(link));
    return links.findLast((link) => this.#sectionOf.get(link)! <= reached) ?? links[0];
  }

  #mark(current?: Component): void {
    if (!current || current.element.ariaCurrent) return;
    for (const link of this.#links.getInnerItems()) link.element.ariaCurrent = link === current ? "true" : null;
    stopTabAt(this.#links.innerElement, current.element);
    current.element.scrollIntoView({ block: "nearest", inline: "nearest" });
  }

  /** The links, in order. */
  getHeaderPanel(): Container {
    return this.#links;
  }

  /** The sections, in order. Items that are docked here are beside the links. */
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
      link.element.tabIndex = -1; // until it is marked
      link.on("tap", () => {
        this.#isChosen = true;
        this.#lastScroll = performance.now();
        this.#mark(link);
        const section = this.#content.getAt(this.#sectionOf.get(link)!)!;
        this.scrollToItem(section);
        takeKeyboardTo(section, link);
      });
      added.on("titlechange", (_section, title: string) => link.setHtml(title));
    }
  }

  scrollToItem(section: Component): void {
    const [target, first] = [section, this.#content.getAt(0)!].map(({ element }) => element.getBoundingClientRect());
    this.#content.getScrollable()?.scrollTo(target!.x - first!.x, target!.y - first!.y, true);
  }
}

function takeKeyboardTo(section: Component, link: Component): void {
  Object.assign(section.element, { tabIndex: -1, role: "group" }).setAttribute("aria-labelledby", link.element.id);
  beginningOf(section).focus({ preventScroll: true }); // the page is already scrolling there
}

/** A button for a section with a title, a gap for a spacer, nothing for others. */
function linkTo(section: Section, added: Section): Item | undefined {
  const mayGetTitle = section instanceof Component && "getTitle" in section && !section.spacer;
  // some sections set their own title when they are added
  const title = added.getTitle?.() || section.title || (mayGetTitle ? "" : undefined);
  if (title !== undefined) return { xtype: "klor.button", text: title, cls: "klor-nav-link" };
  return section.spacer ? { xtype: "klor.label", cls: "klor-nav-gap" } : undefined;
}

define("com.tarvonel.client.ui.components.modern.navigation.KLORNavContainer", "klor.navcontainer", KLORNavContainer);
