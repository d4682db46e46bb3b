/** Makes a single line break in markdown one on the screen too, as people expect who type in a chat. */

type MarkdownNode = { type: string; value?: string; children?: MarkdownNode[] };

export function hardBreaks() {
  return (tree: MarkdownNode): void => breakLines(tree);
}

function breakLines(node: MarkdownNode): void {
  node.children = node.children?.flatMap((child) => {
    breakLines(child);
    if (child.type !== 'text' || !child.value?.includes('\n')) return child;
    return child.value.split(/[ \t]*\n[ \t]*/).flatMap((value, line) => {
      const text = value === '' ? [] : [{ type: 'text', value }];
      return line === 0 ? text : [{ type: 'break' }, ...text];
    });
  });
}
