/** A file with the folder below the target in which it lay: "Fotografije/2026", or nothing. */
export type FoundFile = { file: File; folder: string };
export type FoundFiles = { files: FoundFile[]; emptyFolders: string[] };

/** Left in folders by the operating system and open editors: nobody wants it, nor to be asked about it next time. */
const isLitter = ({ name }: { name: string }) =>
  /^(\.DS_Store|\._.*|Thumbs\.db|desktop\.ini|~\$.*)$/i.test(name);

/** Files that were chosen; whole folders bring their path along. */
export function filesOf(files: Iterable<File>): FoundFiles {
  const found = Array.from(files, (file) => ({
    file,
    folder: file.webkitRelativePath.split('/').slice(0, -1).join('/')
  }));
  return { files: found.filter(({ file, folder }) => !folder || !isLitter(file)), emptyFolders: [] };
}

/** What was dropped, with all that lies in its folders. To be called before the first `await`. */
export function readDropped(dropped: DataTransfer): Promise<FoundFiles> {
  const entries = Array.from(dropped.items, (item) => item.webkitGetAsEntry?.() ?? null);
  if (entries.some((entry) => entry === null)) return Promise.resolve(filesOf(dropped.files));
  const found: FoundFiles = { files: [], emptyFolders: [] };
  return readAll(entries as FileSystemEntry[], '', found).then(() => found);
}

async function readAll(entries: FileSystemEntry[], folder: string, found: FoundFiles) {
  for (const entry of entries) {
    if (entry.isFile) found.files.push({ file: await fileOf(entry as FileSystemFileEntry), folder });
    else if (entry.isDirectory) {
      const path = folder ? `${folder}/${entry.name}` : entry.name;
      const inside = await readFolder(entry as FileSystemDirectoryEntry);
      if (inside.length === 0) found.emptyFolders.push(path);
      await readAll(inside, path, found);
    }
  }
}

const fileOf = (entry: FileSystemFileEntry) =>
  new Promise<File>((resolve, reject) => entry.file(resolve, reject));

/** The browser hands a folder out in parts of a hundred. */
async function readFolder(folder: FileSystemDirectoryEntry) {
  const reader = folder.createReader();
  const all: FileSystemEntry[] = [];
  for (;;) {
    const part = await new Promise<FileSystemEntry[]>((resolve, reject) =>
      reader.readEntries(resolve, reject)
    );
    if (part.length === 0) return all.filter((entry) => !isLitter(entry));
    all.push(...part);
  }
}
