/** Which files the co-founder can learn from. */

const MAX_INGEST_FILE_BYTES = 2 * 1024 * 1024;

const TEXT_FILE = /\.(?:txt|md|markdown|mdx|csv|json|text)$/i;

/** The file's text with a title for it; throws the reason why it can't be taken. */
export async function readKnowledgeFile(file: File): Promise<{ text: string; title: string }> {
  if (file.size > MAX_INGEST_FILE_BYTES) throw new Error('File is too large — max 2 MB of text.');
  const isText =
    file.type.startsWith('text/') || file.type === 'application/json' || TEXT_FILE.test(file.name);
  if (!isText) {
    throw new Error(
      'Only text files (.txt, .md, .csv, .json) are supported. For PDFs, paste the text.',
    );
  }
  const text = (await file.text()).trim();
  if (!text) throw new Error('That file has no readable text.');
  return { text, title: file.name.replace(/\.[^.]*$/, '') };
}
