/** The light frame of all e-mails, the pieces that their bodies are made of, and their rendering. */

import {
  Body,
  Column,
  Container,
  Head,
  Html,
  Link,
  Preview,
  Row,
  Section,
  Text,
} from '@react-email/components';
import { render, toPlainText } from '@react-email/render';
import {
  type CSSProperties,
  createElement,
  Fragment,
  type ReactElement,
  type ReactNode,
} from 'react';
import { EMAIL_BRAND } from './brand.ts';

export { Head, Html, Link, Preview, Section, Text } from '@react-email/components';

export const NEWSLETTER_STYLES = {
  bodyBg: '#ffffff',
  fontFamily:
    "-apple-system, BlinkMacSystemFont, 'Segoe UI', Roboto, 'Helvetica Neue', Arial, sans-serif",
  text: '#18181b',
  muted: '#63636e',
  border: '#e4e4e7',
  buttonBg: '#18181b',
  buttonText: '#ffffff',
  maxWidth: 560,
} as const;

const { bodyBg, fontFamily, text, muted, border, buttonBg, buttonText, maxWidth } =
  NEWSLETTER_STYLES;

/** Mail programs pass neither font nor colour on into tables, so every text names its own. */
const paragraph: CSSProperties = {
  margin: '0 0 12px',
  fontFamily,
  fontSize: 14,
  fontWeight: 400,
  lineHeight: 1.5,
  color: text,
};

export async function renderEmail(
  component: ReactElement,
): Promise<{ html: string; text: string }> {
  const html = await render(component);
  return { html, text: toPlainText(html) };
}

type LayoutProps = {
  title: string;
  /** What the inbox shows beside the subject; the title when left out. */
  preview?: string;
  /** Below the content, in a section of its own. */
  closing?: ReactNode;
  hideFooter?: boolean;
  children?: ReactNode;
};

export function EmailLayout({ title, preview, closing, hideFooter, children }: LayoutProps) {
  return createElement(
    Html,
    { lang: 'en' },
    createElement(
      Head,
      null,
      createElement('title', null, title),
      createElement('meta', { httpEquiv: 'X-UA-Compatible', content: 'IE=edge' }),
      createElement('meta', { name: 'color-scheme', content: 'light' }),
      createElement('meta', { name: 'supported-color-schemes', content: 'light' }),
    ),
    createElement(
      Body,
      { style: { margin: 0, backgroundColor: bodyBg, color: text, fontFamily } },
      createElement(Preview, null, preview ?? title),
      column('32px 20px 0', children, closing && createElement(Section, null, closing)),
      !hideFooter && column('12px 20px 40px', createElement(Footer)),
    ),
  );
}

function column(padding: string, ...children: ReactNode[]): ReactElement {
  return createElement(
    Container,
    { style: { maxWidth } },
    createElement(Row, null, createElement(Column, { style: { padding } }, ...children)),
  );
}

function Footer() {
  const { name, tagline, dashboardUrl, docsUrl, appStoreUrl, alertsUrl } = EMAIL_BRAND;
  const pages = [
    ['Dashboard', dashboardUrl],
    ['Docs', docsUrl],
    ['App Store', appStoreUrl],
    ['Manage notifications', alertsUrl],
  ].filter(([, href]) => href);
  const small: CSSProperties = { ...paragraph, margin: 0, fontSize: 12, color: muted };
  return createElement(
    Row,
    null,
    createElement(
      Column,
      { style: { borderTop: `1px solid ${border}`, paddingTop: 24 } },
      createElement(
        Text,
        { style: small },
        createElement('strong', { style: { color: text } }, name),
        ` · ${tagline}`,
      ),
      pages.length > 0 &&
        createElement(
          Text,
          { style: { ...small, lineHeight: 1.8 } },
          pages.map(([label, href], place) =>
            createElement(
              Fragment,
              { key: label },
              place > 0 && '\u00a0\u00a0',
              createElement(
                Link,
                { href, style: { color: muted, textDecoration: 'underline' } },
                label,
              ),
            ),
          ),
        ),
    ),
  );
}

type TextProps = { children?: ReactNode };

export function NewsletterParagraph({ children }: TextProps) {
  return createElement(Text, { style: paragraph }, children);
}

export function NewsletterSectionTitle({ children }: TextProps) {
  const style = { ...paragraph, margin: '24px 0 12px', fontWeight: 700 };
  return createElement(Text, { style }, children);
}

export function NewsletterBulletItem({ lead, rest }: { lead: string; rest: ReactNode }) {
  return createElement(NewsletterParagraph, null, createElement('strong', null, lead), rest);
}

type ButtonProps = { href: string; label: string; sublabel?: string };

/** Nothing without an address to lead to. */
export function NewsletterButton({ href, label, sublabel }: ButtonProps) {
  if (!href) return null;
  const pill: CSSProperties = {
    display: 'inline-block',
    padding: '11px 22px',
    borderRadius: 999,
    backgroundColor: buttonBg,
    color: buttonText,
    fontFamily,
    fontSize: 14,
    fontWeight: 600,
    lineHeight: 1.4,
    textDecoration: 'none',
  };
  return createElement(
    Fragment,
    null,
    createElement(
      Row,
      null,
      createElement(
        Column,
        { style: { padding: '4px 0 24px' } },
        createElement(Link, { href, style: pill }, label),
      ),
    ),
    sublabel &&
      createElement(
        Text,
        { style: { ...paragraph, margin: '0 0 40px', fontSize: 12, color: muted } },
        sublabel,
      ),
  );
}

/** Plain text without an address to lead to. */
export function NewsletterInlineLink({ href, children }: { href: string; children?: ReactNode }) {
  if (!href) return createElement(Fragment, null, children);
  const style = { color: text, textDecoration: 'underline' };
  return createElement(Link, { href, style }, children);
}
