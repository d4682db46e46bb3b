/** The box in which a prompt is written, and the controls that stand in it. */

import {
  type ComponentProps,
  cloneElement,
  createContext,
  type KeyboardEvent,
  type MouseEvent,
  type ReactElement,
  type ReactNode,
  type RefObject,
  use,
  useRef,
  useState,
} from 'react';
import { cx } from '../cx.ts';
import { Tooltip, TooltipContent, TooltipProvider, TooltipTrigger } from '../overlays/tooltip.tsx';

type PromptInputState = {
  /** What was submitted is being worked on. */
  isLoading: boolean;
  value: string;
  setValue: (value: string) => void;
  /** Pixels, or a CSS length. */
  maxHeight: number | string;
  onSubmit?: () => void;
  disabled: boolean;
  textareaRef: RefObject<HTMLTextAreaElement | null>;
};

const PromptInputContext = createContext<PromptInputState>({
  isLoading: false,
  value: '',
  setValue: () => undefined,
  maxHeight: 240,
  disabled: false,
  textareaRef: { current: null },
});

export const usePromptInput = (): PromptInputState => use(PromptInputContext);

type PromptInputProps = {
  isLoading?: boolean;
  maxHeight?: number | string;
  /** Without it the box keeps its text itself. */
  value?: string;
  onValueChange?: (value: string) => void;
  onSubmit?: () => void;
  disabled?: boolean;
  inputRef?: RefObject<HTMLTextAreaElement | null>;
  onClick?: (event: MouseEvent<HTMLDivElement>) => void;
  className?: string;
  children: ReactNode;
};

export function PromptInput({
  isLoading = false,
  maxHeight = 240,
  value,
  onValueChange,
  onSubmit,
  disabled = false,
  inputRef,
  onClick,
  className,
  children,
}: PromptInputProps) {
  const [ownValue, setOwnValue] = useState('');
  const ownRef = useRef<HTMLTextAreaElement>(null);
  const textareaRef = inputRef ?? ownRef;
  const state = {
    isLoading,
    value: value ?? ownValue,
    setValue: (next: string) => {
      setOwnValue(next);
      onValueChange?.(next);
    },
    maxHeight,
    onSubmit,
    disabled,
    textareaRef,
  };
  return (
    <TooltipProvider>
      <PromptInputContext value={state}>
        {/* biome-ignore lint/a11y/noStaticElementInteractions: the textarea has its own way in by keyboard */}
        {/* biome-ignore lint/a11y/useKeyWithClickEvents: as above */}
        <div
          className={cx('ui-prompt', className)}
          data-disabled={disabled ? 'true' : undefined}
          onClick={(event) => {
            if (!disabled) textareaRef.current?.focus();
            onClick?.(event);
          }}
        >
          {children}
        </div>
      </PromptInputContext>
    </TooltipProvider>
  );
}

type PromptInputTextareaProps = ComponentProps<'textarea'> & { disableAutosize?: boolean };

/** Grows with its text up to the box's limit. Enter submits, Shift+Enter starts a line. */
export function PromptInputTextarea({
  onKeyDown,
  disableAutosize = false,
  className,
  style,
  ...rest
}: PromptInputTextareaProps) {
  const { value, setValue, maxHeight, onSubmit, disabled, textareaRef } = usePromptInput();
  const submitOnEnter = (event: KeyboardEvent<HTMLTextAreaElement>) => {
    onKeyDown?.(event);
    // Enter also ends the composing of a character, in Japanese for example.
    if (event.defaultPrevented || event.nativeEvent.isComposing) return;
    if (event.key !== 'Enter' || event.shiftKey) return;
    event.preventDefault();
    onSubmit?.();
  };
  return (
    <textarea
      ref={textareaRef}
      rows={1}
      value={value}
      disabled={disabled}
      onChange={(event) => setValue(event.target.value)}
      onKeyDown={submitOnEnter}
      className={cx('ui-prompt-text', !disableAutosize && 'field-sizing-content', className)}
      style={disableAutosize ? style : { maxHeight, ...style }}
      {...rest}
    />
  );
}

export function PromptInputActions({ className, ...rest }: ComponentProps<'div'>) {
  return <div className={cx('flex items-center gap-2', className)} {...rest} />;
}

type PromptInputActionProps = {
  tooltip: ReactNode;
  side?: 'top' | 'right' | 'bottom' | 'left';
  className?: string;
  /** One control. */
  children: ReactElement<{ disabled?: boolean }>;
};

export function PromptInputAction({
  tooltip,
  side = 'top',
  className,
  children,
}: PromptInputActionProps) {
  const { disabled } = usePromptInput();
  return (
    <Tooltip>
      <TooltipTrigger asChild onClick={(event) => event.stopPropagation()}>
        {disabled ? cloneElement(children, { disabled }) : children}
      </TooltipTrigger>
      <TooltipContent side={side} className={className}>
        {tooltip}
      </TooltipContent>
    </Tooltip>
  );
}
