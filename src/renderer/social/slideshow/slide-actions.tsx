import { ArrowLeft, ArrowRight, Copy, ImagePlus, Trash2 } from 'lucide-react';
import { type Ref, useImperativeHandle, useRef } from 'react';
import { Button } from '#renderer/ui/controls.tsx';
import type { SlideshowEditor } from './use-editor.ts';

/** What can be done with the selected slide. */
export function SlideActions({ editor }: { editor: SlideshowEditor }) {
  const { selectedIndex, slideshow, upload } = editor;
  const last = slideshow.items.length - 1;
  const picker = useRef<{ open: () => void }>(null);
  return (
    <div className="flex flex-wrap gap-1">
      <Button
        size="sm"
        variant="ghost"
        disabled={selectedIndex === 0}
        onClick={() => editor.move(-1)}
      >
        <ArrowLeft aria-hidden />
        Move left
      </Button>
      <Button
        size="sm"
        variant="ghost"
        disabled={selectedIndex >= last}
        onClick={() => editor.move(1)}
      >
        <ArrowRight aria-hidden />
        Move right
      </Button>
      <Button size="sm" variant="ghost" onClick={editor.duplicate}>
        <Copy aria-hidden />
        Duplicate
      </Button>
      <Button
        size="sm"
        variant="ghost"
        isBusy={upload.isPending}
        onClick={() => picker.current?.open()}
      >
        <ImagePlus aria-hidden />
        Add image
      </Button>
      <Button
        size="sm"
        variant="ghost"
        className="text-destructive"
        disabled={last <= 0}
        onClick={editor.remove}
      >
        <Trash2 aria-hidden />
        Delete slide
      </Button>
      <ImageInput ref={picker} onChoose={(file) => upload.mutate(file)} />
    </div>
  );
}

type ImageInputProps = { ref: Ref<{ open: () => void }>; onChoose: (file: File) => void };

/** Opens the system's file chooser for a picture. */
export function ImageInput({ ref, onChoose }: ImageInputProps) {
  const input = useRef<HTMLInputElement>(null);
  useImperativeHandle(ref, () => ({ open: () => input.current?.click() }));
  return (
    <input
      ref={input}
      type="file"
      accept="image/*"
      aria-label="Image"
      className="hidden"
      onChange={({ target }) => {
        const [file] = target.files ?? [];
        if (file) onChoose(file);
        target.value = '';
      }}
    />
  );
}
