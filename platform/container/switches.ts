/** What can happen to a device. Journeys and tests set these switches while the container runs. */
export interface Switches {
  noNetwork: boolean;
  /** Milliseconds by which every request is delayed. */
  networkDelay: number;
  locationOff: boolean;
  /** What the next scans read; null is a cancelled scan. If unset, the technician types the code. */
  scannedText?: string | null;
  hasSignaturePad: boolean;
  /** The file of this machine that the technician chooses; null is a cancelled choice. If unset, the technician is asked. */
  chosenFile?: string | null;
  /** Whether the explorer runs as an application of its own beside the main one. */
  hasExplorer: boolean;
}

export function allOff(): Switches {
  return { noNetwork: false, networkDelay: 0, locationOff: false, hasSignaturePad: false, hasExplorer: false };
}
