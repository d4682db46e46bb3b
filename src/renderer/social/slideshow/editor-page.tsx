/** Edits a post of pictures with texts over them, and publishes it. */

import { useMutation } from '@tanstack/react-query';
import { useRef, useState } from 'react';
import { pageAddressOf } from '#bridge/media.ts';
import type { SocialPost } from '#common/social.ts';
import { Button, SegmentedControl } from '#renderer/ui/controls.tsx';
import { Failure } from '#renderer/ui/failure.tsx';
import { PageBar, Pane } from '#renderer/ui/layout/bar.tsx';
import { QueryView } from '#renderer/ui/query-view.tsx';
import { LoadingState } from '#renderer/ui/states.tsx';
import { extraOf, usePostChange, usePublishSocialPostNow, useSocialPost } from '../api/posts.ts';
import { useSocialMediaNav } from '../navigation/context.tsx';
import { SOCIAL_MEDIA_HREF } from '../navigation/paths.ts';
import { useSocialTrail } from '../navigation/trail.ts';
import { Picture } from '../picture.tsx';
import { SocialStatusBadge } from '../posts-list.tsx';
import { CanvasChrome, type EditorTool } from './canvas.tsx';
import { saveSlides, storeDrawnSlides } from './publishing.ts';
import { ImageInput, SlideActions } from './slide-actions.tsx';
import { SlideFields } from './slide-fields.tsx';
import {
  type CanvasPoint,
  getCanvasPositions,
  getDefaultSlidePosition,
  type Slideshow,
} from './slides.ts';
import { useSlideshowEditor } from './use-editor.ts';

export function SlideshowPostEditorPage({ postId }: { postId: string }) {
  const post = useSocialPost(postId, { pollWhilePublishing: true });
  useSocialTrail('Edit slides');
  return (
    <QueryView
      query={post}
      loading={<LoadingState size="page" />}
      failure="Couldn't load this post"
      className="m-6"
    >
      {(loaded) => <Editor key={loaded.id} post={loaded} />}
    </QueryView>
  );
}

/** Copies stand a little beside what they were made from. */
const COPY_SHIFT = 48;

function Editor({ post }: { post: SocialPost }) {
  const { navigateHref } = useSocialMediaNav();
  const editor = useSlideshowEditor(post);
  const { slideshow, selectedIndex } = editor;
  const [positions, setPositions] = useState(() =>
    getCanvasPositions(extraOf(post), slideshow.items),
  );
  const [activeTool, setActiveTool] = useState<EditorTool>('select');
  const [tab, setTab] = useState<'slides' | 'design'>('design');
  const heading = useRef<HTMLTextAreaElement>(null);
  const picker = useRef<{ open: () => void }>(null);
  const publishNow = usePublishSocialPostNow();

  const placed = Object.fromEntries(
    slideshow.items.map(({ id }, index) => [id, placeOf(id, index, positions)]),
  );
  const extra = { canvas_positions: placed };
  const save = usePostChange(saveSlides);
  const publish = useMutation({
    mutationFn: async () => {
      await storeDrawnSlides(post, slideshow, extra);
      return publishNow.mutateAsync({ id: post.id });
    },
    onSuccess: ({ status }) => {
      if (status === 'published') navigateHref(SOCIAL_MEDIA_HREF);
    },
  });
  const isBusy = save.isPending || publish.isPending;
  // Changes come too late for a post that is out, or on its way.
  const isLocked = isBusy || ['publishing', 'published'].includes(post.status);
  const failure = publish.error ?? save.error ?? editor.upload.error;
  const refused = post.social_media_platform_posts.find(({ error }) => error)?.error;
  const hasAccounts = post.social_media_platform_posts.length > 0;
  const slide = slideshow.slides[selectedIndex];
  return (
    <div className="ui-fill">
      <PageBar
        actions={
          <>
            {save.isSuccess && !isBusy && <span className="text-label text-muted">Saved</span>}
            {post.status !== 'draft' && <SocialStatusBadge status={post.status} />}
            <Button
              size="sm"
              variant={hasAccounts ? 'ghost' : 'default'}
              disabled={isLocked || slideshow.items.length === 0}
              isBusy={save.isPending}
              onClick={() => save.mutate({ post, slideshow, extra })}
            >
              {post.status === 'draft' ? 'Save draft' : 'Save'}
            </Button>
            {hasAccounts && (
              <Button
                size="sm"
                disabled={isLocked}
                isBusy={publish.isPending}
                onClick={() => publish.mutate()}
              >
                Publish now
              </Button>
            )}
          </>
        }
      >
        <SlideActions editor={editor} />
      </PageBar>
      <Failure
        error={failure ?? refused}
        otherwise="The slides could not be saved."
        className="m-3"
      />
      <div className="flex min-h-0 flex-1">
        <CanvasChrome
          slideshow={slideshow}
          selectedIndex={selectedIndex}
          positions={placed}
          activeTool={activeTool}
          onToolChange={setActiveTool}
          onSelectIndex={editor.select}
          onMoveCard={(id, position) => setPositions((now) => ({ ...now, [id]: position }))}
          onAddSlide={() => picker.current?.open()}
          onFocusText={() => {
            setTab('design');
            requestAnimationFrame(() => heading.current?.focus());
          }}
        />
        <ImageInput ref={picker} onChoose={(file) => editor.upload.mutate(file)} />
        <Pane
          side="right"
          title={`Slide ${selectedIndex + 1} / ${slideshow.items.length}`}
          actions={
            <SegmentedControl
              size="xs"
              aria-label="Panel"
              value={tab}
              onValueChange={setTab}
              options={[
                { value: 'slides', label: 'Slides' },
                { value: 'design', label: 'Design' },
              ]}
            />
          }
        >
          {tab === 'slides' ? (
            <SlideList
              slideshow={slideshow}
              selectedIndex={selectedIndex}
              onSelect={(index) => {
                editor.select(index);
                setTab('design');
              }}
            />
          ) : (
            slide && (
              <div className="p-4">
                <SlideFields
                  slide={slide}
                  index={selectedIndex}
                  onChange={editor.change}
                  headingRef={heading}
                />
              </div>
            )
          )}
        </Pane>
      </div>
    </div>
  );
}

function placeOf(
  id: string,
  index: number,
  positions: Readonly<Record<string, CanvasPoint>>,
): CanvasPoint {
  const known = positions[id];
  if (known) return known;
  const original = id.replace(/-copy-\d+$/, '');
  if (original === id) return getDefaultSlidePosition(index);
  const { x, y } = placeOf(original, index - 1, positions);
  return { x: x + COPY_SHIFT, y: y + COPY_SHIFT };
}

type SlideListProps = {
  slideshow: Slideshow;
  selectedIndex: number;
  onSelect: (index: number) => void;
};

function SlideList({ slideshow, selectedIndex, onSelect }: SlideListProps) {
  return (
    <ol>
      {slideshow.items.map(({ id, url }, index) => {
        const title = slideshow.slides[index]?.heading.trim() || `Slide ${index + 1}`;
        return (
          <li key={id}>
            <button
              type="button"
              title={title}
              aria-current={index === selectedIndex}
              onClick={() => onSelect(index)}
              className="flex w-full items-center gap-3 px-4 py-1.5 text-left -outline-offset-2 hover:bg-muted aria-[current=true]:bg-selected"
            >
              <Picture
                url={pageAddressOf(url)}
                isVideo={false}
                isDrawn
                className="h-10 w-6 rounded-[3px]"
              />
              <span className="text-label text-muted tabular-nums">{index + 1}</span>
              <span className="truncate">{title}</span>
            </button>
          </li>
        );
      })}
    </ol>
  );
}
