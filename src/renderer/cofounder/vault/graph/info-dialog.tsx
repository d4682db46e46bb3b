import type { ReactNode } from 'react';
import { Panel, SectionTitle } from '#renderer/ui/layout/panel.tsx';
import {
  Dialog,
  DialogContent,
  DialogDescription,
  DialogHeader,
  DialogTitle,
} from '#renderer/ui/overlays/dialog.tsx';
import { COLORS } from './colours.ts';
import { VaultLegendSwatch } from './legend.tsx';

type VaultInfoDialogProps = { open: boolean; onOpenChange: (isOpen: boolean) => void };

export function VaultInfoDialog(dialog: VaultInfoDialogProps) {
  return (
    <Dialog {...dialog}>
      <DialogContent className="max-h-[min(720px,90vh)] max-w-2xl">
        <DialogHeader>
          <DialogTitle>Memory vault</DialogTitle>
          <DialogDescription>The co-founder's long-term knowledge graph</DialogDescription>
        </DialogHeader>
        <p className="text-muted">
          Everything your co-founder has learned lives here — stable facts it injects into every
          run, and episode stories that teach it what worked (or didn't). The graph shows how
          knowledge connects to your apps.
        </p>
        <div className="grid gap-3 sm:grid-cols-2">
          <Kind
            title="Facts"
            text="Durable knowledge — brand voice, constraints, audience, anti-patterns. Injected into every agent prompt until you supersede or delete them."
          >
            <VaultLegendSwatch color={COLORS.factUser} label="You confirmed" />
            <VaultLegendSwatch color={COLORS.factAgent} label="Agent inferred" />
            <VaultLegendSwatch color={COLORS.factPending} label="Pending approval" />
          </Kind>
          <Kind
            title="Episodes"
            text="Action → outcome stories. Recorded when the agent proposes something and follows up ~14 days later to see if metrics moved."
          >
            <VaultLegendSwatch color={COLORS.episodePositive} label="Improved" />
            <VaultLegendSwatch color={COLORS.episodeNegative} label="Regressed" />
            <VaultLegendSwatch color={COLORS.episodeNeutral} label="Unknown" />
          </Kind>
        </div>
        <section className="grid gap-2">
          <SectionTitle>Reading the graph</SectionTitle>
          <ul className="grid gap-1.5 text-muted">
            <Line shape="circle" color={COLORS.app} name="Blue circles">
              are your apps — anchors for everything tied to that product.
            </Line>
            <Line color={COLORS.global} name="Purple nodes">
              are global facts that apply across your whole portfolio.
            </Line>
            <Line color={COLORS.global} name="Purple edges">
              show causal links — which episode a fact came from, or which fact replaced another.
            </Line>
          </ul>
        </section>
        <section className="grid gap-2">
          <SectionTitle>What you can do</SectionTitle>
          <ul className="grid gap-1.5 text-muted">
            <Line name="Click any node">
              to open the full record, approve pending facts, or supersede outdated ones.
            </Line>
            <Line name="Reflect now">
              runs a distillation pass — the agent reads recent episodes and promotes stable
              patterns into new facts.
            </Line>
            <Line name="Add fact">
              teaches the agent something manually (pricing rules, tone, no-go zones).
            </Line>
            <Line name="Import / Export">
              moves knowledge between apps or restores a JSON backup.
            </Line>
          </ul>
        </section>
      </DialogContent>
    </Dialog>
  );
}

type KindProps = { title: string; text: string; children: ReactNode };

function Kind({ title, text, children }: KindProps) {
  return (
    <Panel tone="muted" padding="sm" className="grid content-start gap-2">
      <SectionTitle>{title}</SectionTitle>
      <p className="text-muted">{text}</p>
      <div className="grid gap-1">{children}</div>
    </Panel>
  );
}

type LineProps = {
  name: string;
  color?: string;
  shape?: 'square' | 'circle';
  children: ReactNode;
};

function Line({ name, color, shape, children }: LineProps) {
  return (
    <li>
      {/* The space keeps the name off the mark. */}
      {color && <VaultLegendSwatch color={color} label={'\u00a0'} shape={shape} />}
      <b className="font-medium text-foreground">{name}</b> {children}
    </li>
  );
}
