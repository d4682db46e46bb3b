/** Marks of stores and services. Each takes the size and class that its place gives it. */

import { type ComponentProps, useId } from 'react';

type MarkProps = ComponentProps<'svg'>;

export function AppStore(props: MarkProps) {
  // A mark that shares another's colours loses them while that one lies behind the settings.
  const id = useId();
  return (
    <svg viewBox="0 0 24 24" aria-hidden="true" {...props}>
      <defs>
        <linearGradient id={id} x1="0" y1="0" x2="0" y2="1">
          <stop stopColor="#18bffb" />
          <stop offset="1" stopColor="#2072f3" />
        </linearGradient>
      </defs>
      <rect width="24" height="24" rx="5.4" fill={`url(#${id})`} />
      <path
        d="M12.9 5.6 6.4 16.9M11.1 5.6l6.5 11.3M4.8 14.6h8.9M16.3 14.6h2.9"
        fill="none"
        stroke="#fff"
        strokeWidth="1.9"
        strokeLinecap="round"
      />
    </svg>
  );
}

export function GooglePlay(props: MarkProps) {
  return (
    <svg viewBox="0 0 24 24" aria-hidden="true" {...props}>
      <path fill="#4285F4" d="M3.6 2.3c-.3.3-.5.8-.5 1.4v16.6c0 .6.2 1.1.5 1.4L13.3 12z" />
      <path fill="#EA4335" d="M3.6 2.3 13.3 12l3.3-3.3L5.5 2.3c-.8-.5-1.5-.4-1.9 0z" />
      <path fill="#34A853" d="m3.6 21.7 9.7-9.7 3.3 3.3-11.1 6.4c-.8.5-1.5.4-1.9 0z" />
      <path fill="#FBBC04" d="m16.6 8.7 3.8 2.2c1 .6 1 1.6 0 2.2l-3.8 2.2L13.3 12z" />
    </svg>
  );
}

export function Apple(props: MarkProps) {
  return (
    <svg viewBox="0 0 24 24" aria-hidden="true" fill="currentColor" {...props}>
      <path d="M12.152 6.896c-.948 0-2.415-1.078-3.96-1.04-2.04.027-3.91 1.183-4.961 3.014-2.117 3.675-.546 9.103 1.519 12.09 1.013 1.454 2.208 3.09 3.792 3.039 1.52-.065 2.09-.987 3.935-.987 1.831 0 2.35.987 3.96.948 1.637-.026 2.676-1.48 3.676-2.948 1.156-1.688 1.636-3.325 1.662-3.415-.039-.013-3.182-1.221-3.22-4.857-.026-3.04 2.48-4.494 2.597-4.559-1.429-2.09-3.623-2.324-4.39-2.376-2-.156-3.675 1.09-4.61 1.09zM15.53 3.83c.843-1.012 1.4-2.427 1.245-3.83-1.207.052-2.662.805-3.532 1.818-.78.896-1.454 2.338-1.273 3.714 1.338.104 2.715-.688 3.559-1.701" />
    </svg>
  );
}

export function TikTok(props: MarkProps) {
  return (
    <svg viewBox="0 0 24 24" aria-hidden="true" fill="currentColor" {...props}>
      <path d="M12.525.02c1.31-.02 2.61-.01 3.91-.02.08 1.53.63 3.09 1.75 4.17 1.12 1.11 2.7 1.62 4.24 1.79v4.03c-1.44-.05-2.89-.35-4.2-.97-.57-.26-1.1-.59-1.62-.93-.01 2.92.01 5.84-.02 8.75-.08 1.4-.54 2.79-1.35 3.94-1.31 1.92-3.58 3.17-5.91 3.21-1.43.08-2.86-.31-4.08-1.03-2.02-1.19-3.44-3.37-3.65-5.71-.02-.5-.03-1-.01-1.49.18-1.9 1.12-3.72 2.58-4.96 1.66-1.44 3.98-2.13 6.15-1.72.02 1.48-.04 2.96-.04 4.44-.99-.32-2.15-.23-3.02.37-.63.41-1.11 1.04-1.36 1.75-.21.51-.15 1.07-.14 1.61.24 1.64 1.82 3.02 3.5 2.87 1.12-.01 2.19-.66 2.77-1.61.19-.33.4-.67.41-1.06.1-1.79.06-3.57.07-5.36.01-4.03-.01-8.05.02-12.07z" />
    </svg>
  );
}

export function Meta(props: MarkProps) {
  const id = useId();
  return (
    <svg viewBox="0 0 24 24" role="img" aria-label="Meta" {...props}>
      <defs>
        <linearGradient id={`${id}-left`} x1="0" y1="0.7" x2="1" y2="0.4">
          <stop stopColor="#0082FB" />
          <stop offset="0.6" stopColor="#0064E0" />
        </linearGradient>
        <linearGradient id={`${id}-right`} x1="0" y1="0.4" x2="1" y2="0.7">
          <stop offset="0.4" stopColor="#0064E0" />
          <stop offset="1" stopColor="#0082FB" />
        </linearGradient>
        <clipPath id={`${id}-half`}>
          <rect x="12" width="12" height="24" />
        </clipPath>
      </defs>
      <path fill={`url(#${id}-left)`} d={META_LOOP} />
      <path fill={`url(#${id}-right)`} d={META_LOOP} clipPath={`url(#${id}-half)`} />
    </svg>
  );
}

const META_LOOP =
  'M6.915 4.03c-1.968 0-3.683 1.28-4.871 3.113C.704 9.208 0 11.883 0 14.449c0 .706.07 1.369.21 1.973a6.624 6.624 0 0 0 .265.86 5.297 5.297 0 0 0 .371.761c.696 1.159 1.818 1.927 3.593 1.927 1.497 0 2.633-.671 3.965-2.444.76-1.012 1.144-1.626 2.663-4.32l.756-1.339.186-.325c.061.1.121.196.183.3l2.152 3.595c.724 1.21 1.665 2.556 2.47 3.314 1.046.987 1.992 1.22 3.06 1.22 1.075 0 1.876-.355 2.455-.843a3.743 3.743 0 0 0 .81-.973c.542-.939.861-2.127.861-3.745 0-2.72-.681-5.357-2.084-7.45-1.282-1.912-2.957-2.93-4.716-2.93-1.047 0-2.088.467-3.053 1.308-.652.57-1.257 1.29-1.82 2.05-.69-.875-1.335-1.547-1.958-2.056-1.182-.966-2.315-1.303-3.454-1.303zm10.16 2.053c1.147 0 2.188.758 2.992 1.999 1.132 1.748 1.647 4.195 1.647 6.4 0 1.548-.368 2.9-1.839 2.9-.58 0-1.027-.23-1.664-1.004-.496-.601-1.343-1.878-2.832-4.358l-.617-1.028a44.908 44.908 0 0 0-1.255-1.98c.07-.109.141-.224.211-.327 1.12-1.667 2.118-2.602 3.358-2.602zm-10.201.553c1.265 0 2.058.791 2.675 1.446.307.327.737.871 1.234 1.579l-1.02 1.566c-.757 1.163-1.882 3.017-2.837 4.338-1.191 1.649-1.81 1.817-2.486 1.817-.524 0-1.038-.237-1.383-.794-.263-.426-.464-1.13-.464-2.046 0-2.221.63-4.535 1.66-6.088.454-.687.964-1.226 1.533-1.533a2.264 2.264 0 0 1 1.088-.285z';

export function RevenueCat(props: MarkProps) {
  return (
    <svg viewBox="0 0 24 24" aria-hidden="true" {...props}>
      <rect width="24" height="24" rx="5.4" fill="#F2545B" />
      <path
        fill="#fff"
        d="M5.6 5.2c.1-.7.9-1 1.4-.6l2.9 2.2a9 9 0 0 1 4.2 0L17 4.6c.5-.4 1.3-.1 1.4.6l.7 5.6c.3.8.4 1.5.4 2.2 0 3.7-3.3 6.2-7.5 6.2S4.5 16.7 4.5 13c0-.7.1-1.4.4-2.2z"
      />
      <path
        fill="none"
        stroke="#F2545B"
        strokeWidth="1.5"
        strokeLinecap="round"
        d="M8.9 11.6v1.3M15.1 11.6v1.3M10.3 15.6c1 .8 2.4.8 3.4 0"
      />
    </svg>
  );
}

export function Google(props: MarkProps) {
  return (
    <svg viewBox="0 0 48 48" aria-hidden="true" {...props}>
      <path
        fill="#EA4335"
        d="M24 9.5c3.54 0 6.71 1.22 9.21 3.6l6.85-6.85C35.9 2.38 30.47 0 24 0 14.62 0 6.51 5.38 2.56 13.22l7.98 6.19C12.43 13.72 17.74 9.5 24 9.5z"
      />
      <path
        fill="#4285F4"
        d="M46.98 24.55c0-1.57-.15-3.09-.38-4.55H24v9.02h12.94c-.58 2.96-2.26 5.48-4.78 7.18l7.73 6c4.51-4.18 7.09-10.36 7.09-17.65z"
      />
      <path
        fill="#FBBC05"
        d="M10.53 28.59c-.48-1.45-.76-2.99-.76-4.59s.27-3.14.76-4.59l-7.98-6.19C.92 16.46 0 20.12 0 24c0 3.88.92 7.54 2.56 10.78l7.97-6.19z"
      />
      <path
        fill="#34A853"
        d="M24 48c6.48 0 11.93-2.13 15.89-5.81l-7.73-6c-2.15 1.45-4.92 2.3-8.16 2.3-6.26 0-11.57-4.22-13.47-9.91l-7.98 6.19C6.51 42.62 14.62 48 24 48z"
      />
    </svg>
  );
}

export function GitHub(props: MarkProps) {
  return (
    <svg viewBox="0 0 24 24" aria-hidden="true" fill="currentColor" {...props}>
      <path d="M12 .297c-6.63 0-12 5.373-12 12 0 5.303 3.438 9.8 8.205 11.385.6.113.82-.258.82-.577 0-.285-.01-1.04-.015-2.04-3.338.724-4.042-1.61-4.042-1.61C4.422 18.07 3.633 17.7 3.633 17.7c-1.087-.744.084-.729.084-.729 1.205.084 1.838 1.236 1.838 1.236 1.07 1.835 2.809 1.305 3.495.998.108-.776.417-1.305.76-1.605-2.665-.3-5.466-1.332-5.466-5.93 0-1.31.465-2.38 1.235-3.22-.135-.303-.54-1.523.105-3.176 0 0 1.005-.322 3.3 1.23.96-.267 1.98-.399 3-.405 1.02.006 2.04.138 3 .405 2.28-1.552 3.285-1.23 3.285-1.23.645 1.653.24 2.873.12 3.176.765.84 1.23 1.91 1.23 3.22 0 4.61-2.805 5.625-5.475 5.92.42.36.81 1.096.81 2.22 0 1.606-.015 2.896-.015 3.286 0 .315.21.69.825.57C20.565 22.092 24 17.592 24 12.297c0-6.627-5.373-12-12-12" />
    </svg>
  );
}

const SLACK_COLOURS = ['#36C5F0', '#2EB67D', '#ECB22E', '#E01E5A'];

export function Slack(props: MarkProps) {
  return (
    <svg viewBox="0 0 24 24" aria-hidden="true" {...props}>
      {SLACK_COLOURS.map((colour, quarter) => (
        <path
          key={colour}
          fill={colour}
          transform={`rotate(${quarter * 90} 12 12)`}
          d="M8.8 5.1a2.5 2.5 0 1 1 2.5-2.5v2.5zm0 1.3a2.5 2.5 0 0 1 0 5H2.6a2.5 2.5 0 0 1 0-5z"
        />
      ))}
    </svg>
  );
}

export function LinearLogo(props: MarkProps) {
  const id = useId();
  return (
    <svg viewBox="0 0 24 24" aria-hidden="true" {...props}>
      <clipPath id={id}>
        <circle cx="12" cy="12" r="11" />
      </clipPath>
      <g clipPath={`url(#${id})`}>
        <path fill="#8A93F8" d="M4 0h20v20z" />
        <path
          stroke="#8A93F8"
          strokeWidth="2.2"
          d="m0 1.6 22.4 22.4M-1 6.2 17.8 25M-1 11.8 12.2 25"
        />
      </g>
    </svg>
  );
}

export function Notion(props: MarkProps) {
  return (
    <svg viewBox="0 0 24 24" aria-hidden="true" {...props}>
      <rect x="1" y="1" width="22" height="22" rx="4" fill="#fff" />
      <path fill="none" stroke="#111" strokeWidth="2.4" d="M7.5 18V6.5l9 11V6" />
    </svg>
  );
}

export function Telegram(props: MarkProps) {
  return (
    <svg viewBox="0 0 24 24" aria-hidden="true" {...props}>
      <circle cx="12" cy="12" r="12" fill="#2AA1DE" />
      <path
        fill="#fff"
        d="m5 11.7 12.6-4.9c.6-.2 1.1.1.9 1l-2.1 9.9c-.2.7-.6.9-1.2.5l-3.2-2.3-1.6 1.5c-.4.4-.7.3-.8-.3l-.6-3.2-3.9-1.2c-.8-.3-.8-.8-.1-1z"
      />
      <path stroke="#2AA1DE" strokeWidth=".9" d="m9.3 13.7 6.3-4.3-4.9 5.1" fill="none" />
    </svg>
  );
}

export function DeepSeek(props: MarkProps) {
  return (
    <svg viewBox="0 0 24 24" aria-hidden="true" {...props}>
      <path
        fill="#4D6BFE"
        d="M22.5 5.2c-1.6 1.2-2.7 1.3-4 1.1C16 3.9 12.6 3.3 9 4.1 4.3 5.1 1.5 8.7 1.5 12.5c0 4.7 3.7 7.9 8.3 7.9 2.6 0 4.7-.8 6.1-2.1l2.9.9-1.4-2.6c1.1-1.7 1.5-3.6 1.5-5.6 1.9-.7 3.2-2.7 3.6-5.8zM9.3 16.6c-2.4-.6-4.2-2.6-4.4-5.4 2.2.2 4.6 1.7 6 4.7z"
      />
      <circle cx="14.4" cy="10.6" r="1.2" fill="#fff" />
    </svg>
  );
}

export function Qwen(props: MarkProps) {
  return (
    <svg viewBox="0 0 24 24" aria-hidden="true" fill="none" stroke="currentColor" {...props}>
      <path d="M12 2.5 20.2 7.2v9.6L12 21.5l-8.2-4.7V7.2z" strokeWidth="1.8" />
      <path d="m7.5 9.4 4.5 7.8 4.5-7.8z" strokeWidth="1.8" strokeLinejoin="round" />
    </svg>
  );
}

export function Kimi(props: MarkProps) {
  return (
    <svg viewBox="0 0 24 24" aria-hidden="true" {...props}>
      <rect width="24" height="24" rx="6" fill="#16191E" />
      <path
        d="M7.5 6v12M16 6.5 8 12.8M11 10.5 16.2 18"
        fill="none"
        stroke="#fff"
        strokeWidth="2.2"
        strokeLinecap="round"
      />
      <circle cx="18.6" cy="5.6" r="1.5" fill="#1783FF" />
    </svg>
  );
}

export function XMark(props: MarkProps) {
  return (
    <svg viewBox="0 0 24 24" aria-hidden="true" fill="currentColor" {...props}>
      <path d="M18.901 1.153h3.68l-8.04 9.19L24 22.846h-7.406l-5.8-7.584-6.638 7.584H.474l8.6-9.83L0 1.154h7.594l5.243 6.932ZM17.61 20.644h2.039L6.486 3.24H4.298Z" />
    </svg>
  );
}

export function LinkedIn(props: MarkProps) {
  return (
    <svg viewBox="0 0 24 24" aria-hidden="true" {...props}>
      <rect width="24" height="24" rx="4" fill="#0a66c2" />
      <circle cx="6.7" cy="6.6" r="1.7" fill="#fff" />
      <path
        d="M6.7 10v8M11 18v-8M11 14c0-5 6.3-5 6.3 0v4"
        fill="none"
        stroke="#fff"
        strokeWidth="2.8"
      />
    </svg>
  );
}

export function Instagram(props: MarkProps) {
  const id = useId();
  return (
    <svg viewBox="0 0 24 24" aria-hidden="true" {...props}>
      <defs>
        <linearGradient id={id} x1="0" y1="1" x2="1" y2="0">
          <stop stopColor="#feda75" />
          <stop offset="0.35" stopColor="#fa7e1e" />
          <stop offset="0.65" stopColor="#d62976" />
          <stop offset="1" stopColor="#4f5bd5" />
        </linearGradient>
      </defs>
      <rect width="24" height="24" rx="6" fill={`url(#${id})`} />
      <g fill="none" stroke="#fff" strokeWidth="1.7">
        <rect x="4.8" y="4.8" width="14.4" height="14.4" rx="4.4" />
        <circle cx="12" cy="12" r="3.5" />
      </g>
      <circle cx="16.3" cy="7.7" r="1" fill="#fff" />
    </svg>
  );
}

export function Pinterest(props: MarkProps) {
  return (
    <svg viewBox="0 0 24 24" aria-hidden="true" {...props}>
      <circle cx="12" cy="12" r="12" fill="#e60023" />
      <path
        d="M10 20.5 12.6 9.4M8.2 12.6C5.4 8.6 9 5.2 12.6 5.4c4 .2 5.4 3.7 4 7-1.2 3-4.4 3.4-5.4 1.2"
        fill="none"
        stroke="#fff"
        strokeWidth="2"
        strokeLinecap="round"
      />
    </svg>
  );
}

export function Reddit(props: MarkProps) {
  return (
    <svg viewBox="0 0 24 24" aria-hidden="true" {...props}>
      <circle cx="12" cy="12" r="12" fill="#ff4500" />
      <g fill="#fff">
        <ellipse cx="12" cy="14" rx="6.8" ry="4.7" />
        <circle cx="5.6" cy="11.8" r="1.6" />
        <circle cx="18.4" cy="11.8" r="1.6" />
        <circle cx="16" cy="6.2" r="1.3" />
      </g>
      <path d="m12 9.5 1-3.8 2.6.5" fill="none" stroke="#fff" strokeWidth="0.9" />
      <circle cx="9.5" cy="13.2" r="1.1" fill="#ff4500" />
      <circle cx="14.5" cy="13.2" r="1.1" fill="#ff4500" />
      <path d="M9.6 16.200c1.4 1 3.4 1 4.8 0" fill="none" stroke="#ff4500" strokeWidth="0.8" />
    </svg>
  );
}
