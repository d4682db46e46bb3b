import { ArrowUpRight } from 'lucide-react';
import { type ReactNode, useState } from 'react';
import { desktop } from '#renderer/data/bridge.ts';
import { Button } from '#renderer/ui/controls.tsx';
import { cx } from '#renderer/ui/cx.ts';
import {
  Dialog,
  DialogContent,
  DialogDescription,
  DialogTitle,
} from '#renderer/ui/overlays/dialog.tsx';
import {
  getLegalDocument,
  LEGAL_URLS,
  type LegalDocumentId,
  type LegalSection,
} from './legal-documents.ts';

/** The screen places `dialog` among its own elements. */
export function useLegalDialog(): {
  openTerms: () => void;
  openPrivacy: () => void;
  dialog: ReactNode;
} {
  const [documentId, setDocumentId] = useState<LegalDocumentId | null>(null);
  return {
    openTerms: () => setDocumentId('terms'),
    openPrivacy: () => setDocumentId('privacy'),
    dialog: (
      <LegalDialog
        documentId={documentId}
        open={documentId !== null}
        onOpenChange={(open) => !open && setDocumentId(null)}
      />
    ),
  };
}

type LegalDialogProps = {
  documentId: LegalDocumentId | null;
  open: boolean;
  onOpenChange: (open: boolean) => void;
};

export function LegalDialog({ documentId, open, onOpenChange }: LegalDialogProps) {
  const document = getLegalDocument(documentId);
  if (!document) return null;
  const openOnWeb = () =>
    desktop()
      .openExternal(LEGAL_URLS[document.id])
      .catch((error) => console.warn(error));
  return (
    <Dialog open={open} onOpenChange={onOpenChange}>
      <DialogContent className="flex max-h-[min(760px,90vh)] w-[min(720px,92vw)] max-w-none gap-0 overflow-hidden p-0">
        <header className="grid gap-1 border-b border-border p-5 pr-13">
          <DialogTitle>{document.title}</DialogTitle>
          <DialogDescription>{document.description}</DialogDescription>
          <p className="text-label text-muted">Last updated: {document.lastUpdated}</p>
        </header>
        {/* biome-ignore lint/a11y/noNoninteractiveTabindex: scrolls by keyboard */}
        <div tabIndex={0} className="grid min-h-0 flex-1 gap-5 overflow-y-auto p-5">
          {document.sections.map((section) => (
            <Section key={section.title} section={section} />
          ))}
        </div>
        <footer className="flex items-center justify-between gap-4 border-t border-border px-5 py-3">
          <p className="text-muted">
            Questions?{' '}
            <a
              href={`mailto:${document.contactEmail}`}
              className="text-info underline-offset-4 hover:underline"
            >
              {document.contactEmail}
            </a>
          </p>
          <Button variant="outline" size="sm" onClick={openOnWeb}>
            <ArrowUpRight aria-hidden />
            Open on web
          </Button>
        </footer>
      </DialogContent>
    </Dialog>
  );
}

function Section({ section }: { section: LegalSection }) {
  const { title, paragraphs, bullets = [], afterBullets = [] } = section;
  return (
    <section className="grid gap-2 text-muted">
      <h3 className="text-section text-foreground">{title}</h3>
      {paragraphs.map((text) => (
        <p key={text}>{text}</p>
      ))}
      {bullets.length > 0 && (
        <ul className="grid list-disc gap-1 pl-5">
          {bullets.map((text) => (
            <li key={text}>{text}</li>
          ))}
        </ul>
      )}
      {afterBullets.map((text) => (
        <p key={text}>{text}</p>
      ))}
    </section>
  );
}

type LegalAgreementTextProps = {
  onOpenTerms: () => void;
  onOpenPrivacy: () => void;
  className?: string;
  linkClassName?: string;
};

export function LegalAgreementText({
  onOpenTerms,
  onOpenPrivacy,
  className,
  linkClassName,
}: LegalAgreementTextProps) {
  const link = cx(
    'rounded-control underline underline-offset-2 transition-colors hover:text-foreground',
    linkClassName,
  );
  return (
    <p className={cx('text-label text-muted', className)}>
      By using Orvanta, you agree to our{' '}
      <button type="button" onClick={onOpenTerms} className={link}>
        Terms of Service
      </button>{' '}
      and{' '}
      <button type="button" onClick={onOpenPrivacy} className={link}>
        Privacy Policy
      </button>
      .
    </p>
  );
}
