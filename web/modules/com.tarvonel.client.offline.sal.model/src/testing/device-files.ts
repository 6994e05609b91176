export interface FileCommand {
  operation: string;
  file?: string;
  targetPath?: string;
  targetFile?: string;
  data?: string;
  isBase64Encoded?: boolean;
}

/** The files of a test device: their contents by path. */
export class DeviceFiles extends Map<string, string> {
  /** The file that the technician picks when the device asks for one. Without it, they pick none. */
  picked?: { name: string; content: string };

  /** Carries out a file request, and returns the data of the answer. */
  serve({ operation, file = "", targetPath, targetFile, data = "", isBase64Encoded }: FileCommand): unknown {
    if (operation === "WRITE") this.set(file, isBase64Encoded ? atob(data) : data);
    if (operation === "SELECT") return [this.#pick(targetPath!)];
    if (operation === "LIST")
      return JSON.stringify({ FileList: [...this.keys()].filter((path) => path.startsWith(file)) });
    const content = this.get(file);
    if (content === undefined) throw new Error("File Not Found");
    if (operation === "COPY") this.set(`${targetPath}/${targetFile}`, content);
    if (operation === "DELETE") this.delete(file);
    if (operation === "READ") return content;
    return operation === "INFO" ? { FilePath: file, FileSizeInBytes: content.length } : "true";
  }

  /** Stores the markup as a "PDF", and returns its path. */
  print({ htmlContent }: { htmlContent: string }): string {
    this.set("Prepared/report.pdf", htmlContent);
    return "Prepared/report.pdf";
  }

  #pick(folder: string): object {
    if (!this.picked) throw new Error("No file was chosen");
    const { name, content } = this.picked;
    let copy = name;
    for (let count = 2; this.has(`${folder}/${copy}`); count++) copy = `${count} ${name}`;
    this.set(`${folder}/${copy}`, content);
    return { OriginalFileName: copy, FilePath: `${folder}/${copy}` };
  }
}
