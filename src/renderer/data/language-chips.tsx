/** The languages of a store page: the first ones in a row, all of them in a dialog. */

import { useState } from 'react';
import { Button } from '#renderer/ui/controls.tsx';
import { cx } from '#renderer/ui/cx.ts';
import { Dialog, DialogContent, DialogHeader, DialogTitle } from '#renderer/ui/overlays/dialog.tsx';
import { Badge } from '#renderer/ui/states.tsx';
import { CountryFlag } from './country-flag.tsx';
import { langToCountry } from './language-storefronts.ts';

export function LanguageChip({ code }: { code: string }) {
  const country = langToCountry(code);
  return (
    <Badge variant="outline" className="font-mono">
      {country && <CountryFlag code={country} />}
      {code}
    </Badge>
  );
}

type LanguageChipsPreviewProps = {
  /** Their codes. */
  langs: readonly string[];
  maxVisible?: number;
  className?: string;
};

export function LanguageChipsPreview({
  langs,
  maxVisible = 5,
  className,
}: LanguageChipsPreviewProps) {
  const [isOpen, setIsOpen] = useState(false);
  const others = langs.length - maxVisible;
  return (
    <span className={cx('flex min-w-0 items-center gap-1 overflow-hidden', className)}>
      {langs.slice(0, maxVisible).map((code) => (
        <LanguageChip key={code} code={code} />
      ))}
      {others > 0 && (
        <Button
          variant="outline"
          size="xs"
          className="-outline-offset-2"
          aria-label={`Show ${others} more languages`}
          onClick={(event) => {
            // The row around it may lead elsewhere.
            event.stopPropagation();
            setIsOpen(true);
          }}
        >
          +{others}
        </Button>
      )}
      <Dialog open={isOpen} onOpenChange={setIsOpen}>
        <DialogContent className="max-w-md">
          <DialogHeader>
            <DialogTitle>Languages ({langs.length})</DialogTitle>
          </DialogHeader>
          <div className="flex flex-wrap gap-1.5">
            {langs.map((code) => (
              <LanguageChip key={code} code={code} />
            ))}
          </div>
        </DialogContent>
      </Dialog>
    </span>
  );
}
