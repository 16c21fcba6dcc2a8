/*
 * Turns the blocks of a legal text into HTML elements, one Block for each, or shows the fallback
 * in a paragraph if there are none.
 */
import type { LegalDocumentBlock } from './legalText';

export function LegalDocumentView({
  blocks,
  fallback = '',
}: {
  readonly blocks: readonly LegalDocumentBlock[];
  readonly fallback?: string;
}) {
  if (blocks.length === 0) return <p>{fallback}</p>;
  return (
    <div className="legal-prose">
      {blocks.map((block, index) => (
        // biome-ignore lint/suspicious/noArrayIndexKey: the blocks of a document never move.
        <Block block={block} key={index} />
      ))}
    </div>
  );
}

function Block({ block }: { readonly block: LegalDocumentBlock }) {
  switch (block.kind) {
    case 'documentHeader':
      return (
        <header>
          <h4>{block.title}</h4>
        </header>
      );
    case 'heading':
      return <h4>{block.text}</h4>;
    // Each item's text is its key, so the items of one list must differ.
    case 'list':
      return (
        <ul>
          {block.items.map((item) => (
            <li key={item}>{item}</li>
          ))}
        </ul>
      );
    // Every kind not named above is shown as a paragraph of its text.
    default:
      return <p>{block.text}</p>;
  }
}
