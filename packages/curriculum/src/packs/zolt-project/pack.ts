import type { UnlockRule } from '@zolt/agent-protocol/course/capabilities';
import type { Pack } from '../../form/pack';
import { MY_PROBLEM } from './zp-1-my-problem';
import { WHAT_CAN_I_TRUST } from './zp-2-what-can-i-trust';
import { DESIGN_ONE_AI } from './zp-3-design-one-ai';
import { DRY_RUN_IT } from './zp-4-dry-run';
import { LAND_THE_DATA } from './zp-5-land-the-data';
import { ASK_AND_DRAW } from './zp-6-ask-and-draw';
import { REVISE_FROM_DATA } from './zp-7-revise-from-data';
import { BUILD_THE_TOOL } from './zp-8-build-the-tool';
import { NAME_AND_LIMITS } from './zp-9-name-and-limits';
import { WHY_MINE } from './zp-10-why-mine';
import { SHOW_AND_FIX } from './zp-11-show-and-fix';
import { ONE_PAGE } from './zp-12-one-page';

const ZOLT_PROJECT_UNLOCK: UnlockRule = {
  target: { kind: 'project', id: 'zolt-project' },
  challengeable: true,
  display: [
    { capabilityId: 'workflow.prompt', min: 3 },
    { capabilityId: 'evaluation', min: 2 },
  ],
  clauses: [
    { kind: 'level', capabilityId: 'workflow.prompt', min: 3 },
    { kind: 'level', capabilityId: 'evaluation', min: 2 },
  ],
};

export const ZOLT_PROJECT: Pack = {
  id: 'zolt-project',
  space: 'studio',
  title: { ko: 'Zolt 프로젝트', en: 'Zolt Project' },
  tagline: {
    ko: '내 주변의 진짜 문제를 먼저 AI에게 맡겨 보고, 데이터로 확인하고, 쓸 수 있는 도구로 만들어 첫 사용자에게 보여 줘요.',
    en: 'Hand a real problem around you to the AI, test what it says against data, build a tool that people can use and show it to its first user.',
  },
  learns: {
    ko: '문제 정하기 · 데이터로 확인하기 · 도구 만들기 · 사람에게 보여주기',
    en: 'Naming a problem · Checking it with data · Building a tool · Showing it to someone',
  },
  estimatedMinutes: 305,
  unlock: ZOLT_PROJECT_UNLOCK,
  units: [
    {
      title: { ko: '1단계 · 문제 정하기', en: 'Step 1 · Name the problem' },
      missions: [MY_PROBLEM, WHAT_CAN_I_TRUST],
    },
    {
      title: { ko: '2단계 · AI 설계하기', en: 'Step 2 · Design the AI' },
      missions: [DESIGN_ONE_AI, DRY_RUN_IT],
    },
    {
      title: { ko: '3단계 · 데이터로 확인하기', en: 'Step 3 · Check with data' },
      missions: [LAND_THE_DATA, ASK_AND_DRAW, REVISE_FROM_DATA],
    },
    {
      title: { ko: '4단계 · 도구 만들기', en: 'Step 4 · Build the tool' },
      missions: [BUILD_THE_TOOL, NAME_AND_LIMITS],
    },
    {
      title: { ko: '5단계 · 사람에게 보여주기', en: 'Step 5 · Show it to people' },
      missions: [WHY_MINE, SHOW_AND_FIX],
    },
    {
      title: { ko: '6단계 · 한 장으로 남기기', en: 'Step 6 · Sum it up on one page' },
      missions: [ONE_PAGE],
    },
  ],
};
