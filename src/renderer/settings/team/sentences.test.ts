import { expect, test } from 'vitest';
import { describeAudit } from './sentences.ts';

test.each([
  [
    'member.invited',
    { email: 'ada@studio.example', role: 'editor' },
    'invited ada@studio.example as Editor',
  ],
  ['member.invited', {}, 'invited someone'],
  ['member.joined', { role: 'auditor' }, 'joined as auditor'],
  [
    'member.role_changed',
    { from: 'viewer', to: 'admin' },
    "changed a member's role from Viewer to Admin",
  ],
  ['member.role_changed', { to: 'admin' }, "changed a member's role"],
  ['member.scope_changed', {}, "limited a member's app access to all apps"],
  ['member.scope_changed', { to: ['1'] }, "limited a member's app access to 1 app"],
  ['member.scope_changed', { to: ['1', '2'] }, "limited a member's app access to 2 apps"],
  ['invite.revoked', {}, 'revoked the invite for a teammate'],
  ['workspace.renamed', { name: 'Harbour' }, 'renamed the workspace to “Harbour”'],
  ['billing.changed', {}, 'billing.changed'],
])('%s with %o', (action, target, sentence) => {
  const entry = { id: '1', action, target, actorEmail: null, createdAt: '2026-01-01T00:00:00Z' };
  expect(describeAudit(entry)).toBe(sentence);
});
