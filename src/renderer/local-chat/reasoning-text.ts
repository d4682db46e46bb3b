const [OPEN, CLOSE] = ['<think>', '</think>'];

/** What a model thought, apart from what it said. An unfinished thought goes on to the end. */
export function splitReasoningContent(content: string): {
  reasoning: string | null;
  answer: string;
} {
  const start = content.indexOf(OPEN);
  if (start < 0) return { reasoning: null, answer: content };
  const before = content.slice(0, start).trim();
  const rest = content.slice(start + OPEN.length);
  const end = rest.indexOf(CLOSE);
  if (end < 0) return { reasoning: rest.trim(), answer: before };
  const after = rest.slice(end + CLOSE.length).trim();
  return {
    reasoning: rest.slice(0, end).trim() || null,
    answer: [before, after].filter(Boolean).join('\n\n'),
  };
}
