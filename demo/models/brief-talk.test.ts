import { asSchema } from 'ai';
import { expect, test } from 'vitest';
import { getDailyReportSchema } from '#cofounder/actions/daily-report.ts';
import { fieldsOf } from '#common/loose-values.ts';
import { briefTalk } from './brief-talk.ts';

test('a briefing quotes the data alone, and fits its schema', async () => {
  const question = [
    '# Tidewatch (app_id 6450001001)',
    '- App Store downloads 7d: 1,204 | 30d: 5,000 (+12% vs prior 7d)',
    '- Never say "the app" when 2 stores are meant: revenue differs.',
    '- [Q1] New subtitle, waiting for 3 days',
    '- Subtitle (21 of 30 characters): Tides, swell and wind',
    '  7d movers: up "high tide near me" #32→#26',
    '## Keyword movement (7d)',
    '- Gained: "tide chart" #8 → #5',
    'Now produce the structured report.',
  ].join('\n');
  const schema = getDailyReportSchema();
  const answer = briefTalk({
    provider: 'openai',
    model: 'any',
    system: '',
    question,
    tools: [],
    toolChoice: 'auto',
    results: [],
    schema: fieldsOf(await asSchema(schema).jsonSchema),
    inputTokens: 0,
  });
  const report = schema.parse(JSON.parse(answer?.text ?? ''));
  expect(report.briefingMarkdown).toContain(
    '**📊 This period**\n• App Store downloads: **1,204** in 7 days (+12%).',
  );
  expect(report.briefingMarkdown).toContain('**⏰ Still waiting on you**\n• [Q1] New subtitle');
  expect(report.briefingMarkdown).toContain(
    `**✅ What's working**\n• "tide chart" rose from #8 to **#5** in search.\n\n**💡 One insight**\n• The subtitle has room for "surf"`,
  );
  expect(report.headline).toBe('App Store downloads are up 12%');
  expect(report.highlights).toHaveLength(1);
  expect(report.proposedExternalActions).toHaveLength(1);
});
