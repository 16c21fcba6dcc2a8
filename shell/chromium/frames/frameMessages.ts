// What passes between the main process and the worker that reads and writes pictures for a document. Pictures are rows
// of BGRA bytes from the top, in files of shared memory; only the names of these files travel.

export type ToFrameWorker =
  /** Make a file that holds its own name: the main process finds it, and puts the picture in its place. */
  | readonly ['place', name: string]
  | readonly ['show', id: number, name: string, width: number, height: number, metadata: unknown]
  /** The picture is no more, and perhaps neither is its file. */
  | readonly ['forget', name: string, isFileThere: boolean]
  /** Write the document's own pictures here. */
  | readonly ['offer', name: string]
  /** The document's last picture is wanted once more. */
  | readonly ['repeat'];

export type FromFrameWorker =
  | readonly ['placed', name: string]
  /** The browser keeps no files for this document. */
  | readonly ['refused', name: string, message: string]
  | readonly ['shown', id: number]
  | readonly ['failed', id: number, message: string]
  /** The document has let go of a picture. */
  | readonly ['returned', id: number]
  | readonly ['frame', name: string, width: number, height: number, note: unknown]
  /** A frame could not be written there. */
  | readonly ['unwritten', name: string];
