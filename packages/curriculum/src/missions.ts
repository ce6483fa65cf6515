import type { MissionSpec } from '@zolt/agent-protocol/course/mission-spec';
import { ON_PAGE } from './form/checks';
import { missionContext } from './form/contexts';
import { type Mission, missionSpec } from './form/mission';

const personal = (task: string, dataset: string) => missionContext('personal', task, dataset, 'self');

/** Practice missions that belong to no pack. */
export const PRACTICE_MISSIONS: readonly Mission[] = [
  {
    id: 'intro-page-01',
    specVersion: 1,
    title: { ko: '나를 소개하는 페이지 만들기', en: 'Build a page that introduces you' },
    context: personal('web-build', 'static-content'),
    targets: [
      { capabilityId: 'workflow.prompt', targetLevel: 2, weight: 'primary' },
      { capabilityId: 'foundation.execution', targetLevel: 1, weight: 'secondary' },
    ],
    scaffold: { maxLevel: 'S3', autonomy: 'A2' },
    checks: [
      {
        id: 'has-index',
        capabilityId: 'foundation.execution',
        type: 'artifact_exists',
        target: 'index.html',
        name: { ko: '페이지 파일이 있나요?', en: 'The page’s file is there' },
      },
      {
        ...ON_PAGE,
        id: 'has-heading',
        capabilityId: 'workflow.prompt',
        pattern: String.raw`<h1[\s>]`,
        name: { ko: '페이지에 큰 제목이 있나요?', en: 'The page has a main heading' },
      },
    ],
  },
  {
    id: 'data-table-01',
    specVersion: 1,
    title: { ko: '내 데이터를 표로 보여주기', en: 'Show your data as a table' },
    context: personal('data-presentation', 'hand-collected'),
    targets: [
      { capabilityId: 'evidence.literacy', targetLevel: 2, weight: 'primary' },
      { capabilityId: 'workflow.prompt', targetLevel: 2, weight: 'secondary' },
    ],
    scaffold: { maxLevel: 'S3', autonomy: 'A3' },
    checks: [
      {
        ...ON_PAGE,
        id: 'has-table',
        capabilityId: 'evidence.literacy',
        pattern: String.raw`<table[\s>]`,
        name: { ko: '페이지에 표가 있나요?', en: 'The page has a table' },
      },
      {
        ...ON_PAGE,
        id: 'has-caption-or-heading',
        capabilityId: 'evidence.literacy',
        pattern: String.raw`<(caption|th)[\s>]`,
        name: { ko: '표에 제목이나 칸 이름이 있나요?', en: 'The table has a caption or column names' },
      },
    ],
  },
];

export const MISSIONS: readonly MissionSpec[] = PRACTICE_MISSIONS.map(missionSpec);
