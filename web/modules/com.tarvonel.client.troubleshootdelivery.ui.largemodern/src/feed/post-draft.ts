import { Draft } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/draft";

type Text = { content: string };

/** So many texts about one record, or answers to one post, may wait for the server at a time. */
const PLACES = [1, 2, 3, 4, 5];

/** The places of texts that are open in a dialog, or on their way. */
const held = new Set<string>();

/** A text about a record, or an answer to a post, until the server has it. Others may be on their way meanwhile. */
export class PostDraft {
  readonly #places: string[];
  #place: string;
  readonly #draft = new Draft<Text>(() => this.#place);

  constructor(recordId: string, postId = "new") {
    const first = `POST.${recordId}.${postId}`;
    this.#places = PLACES.map((place) => (place === 1 ? first : `${first}.${place}`));
    this.#place = this.#places.find((place) => !held.has(place)) ?? first;
  }

  /** From now on nobody else writes here. */
  hold(): void {
    held.add(this.#place);
  }

  /** Whoever writes next may take the text up. */
  release(): void {
    held.delete(this.#place);
  }

  /** Finds a text that was still unsent when the device went off, and goes on with it. */
  async takeUp(isWanted: (content: string) => boolean): Promise<string | undefined> {
    for (const place of this.#places) {
      const left = await new Draft<Text>(() => place).read();
      const isFree = place === this.#place || !held.has(place);
      if (!left || !isFree || !isWanted(left.content)) continue;
      this.release();
      this.#place = place;
      this.hold();
      return left.content;
    }
    return undefined;
  }

  /** Takes the text when typing pauses. */
  write(take: () => Text | undefined): void {
    this.#draft.write(take);
  }

  writeAtOnce(text: Text): void {
    this.#draft.writeAtOnce(text);
  }

  forget(): void {
    this.#draft.forget();
    this.release();
  }
}
